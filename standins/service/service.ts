import {randomBytes} from "node:crypto";
import {once} from "node:events";
import {createServer as createHttpServer, type Server as HttpServer, type IncomingMessage} from "node:http";
import {createServer as createHttpsServer} from "node:https";
import type {Socket} from "node:net";
import {join} from "node:path";
import type {Duplex} from "node:stream";
import {Server as SocketServer} from "socket.io";
import {accounts} from "./accounts/accounts.ts";
import {signIn} from "./accounts/sign-in.ts";
import {areas} from "./areas.ts";
import type {Core, ServiceSettings} from "./core.ts";
import {loadCertificate, type ServiceCertificate} from "./http/certificate.ts";
import {createHttpHandler, PAGE_ORIGINS} from "./http/http-handler.ts";
import {createRequestLog} from "./http/request-log.ts";
import {createRouter} from "./http/router.ts";
import {createPageServer} from "./http/static-pages.ts";
import {collaboration} from "./workspace/collaboration.ts";

export interface ServiceOptions extends Partial<ServiceSettings> {
  /** 0, the default, takes a free one. */
  readonly port?: number;
  /** Plain http, to which the interface refuses to send messages. */
  readonly insecure?: boolean;
  /** The built interface, served at the service's own origin. */
  readonly interfaceFolder?: string;
  readonly now?: () => number;
  readonly randomBytes?: (size: number) => Buffer;
}

export type StandInService = ReturnType<typeof createService>;

/** The service that the program talks to, small and on loopback, with its state in memory. */
export function createService({
  port = 0,
  insecure = false,
  interfaceFolder,
  now = Date.now,
  randomBytes: random = randomBytes,
  ...settings
}: ServiceOptions = {}) {
  let server: HttpServer | undefined;
  let certificate: ServiceCertificate | undefined;
  let boundPort = port;
  const connections = new Set<Socket>();

  const address = () => `${insecure ? "http" : "https"}://127.0.0.1:${boundPort}`;
  const allowsOrigin = (origin: string | undefined) =>
    origin === undefined || origin === address() || PAGE_ORIGINS.includes(origin);

  const log = createRequestLog();
  const core: Core = {
    routes: createRouter(),
    sockets: new SocketServer({
      serveClient: false,
      cors: {origin: [...PAGE_ORIGINS]},
      allowRequest: (request, answer) => answer(null, allowsOrigin(request.headers.origin)),
    }),
    settings: {
      signupMode: "open",
      emailDelivery: "local",
      agentMode: "preview",
      keyFolder: join(import.meta.dirname, "../../.cache/service"),
      agentPace: 0,
      testAccounts: true,
      operator: false,
      ...settings,
    },
    now,
    secret: () => random(32).toString("base64url"),
    id: kind => `${kind}_${random(12).toString("hex")}`,
    uuid: () => uuidFrom(random(16)),
    address,
  };
  for (const open of areas) open(core);
  const people = accounts(core);
  const documents = collaboration(core);

  async function listen(): Promise<void> {
    if (!server) {
      const handler = createHttpHandler({
        routes: core.routes,
        log,
        address,
        servePage: createPageServer(interfaceFolder, address),
      });
      if (insecure) server = createHttpServer(handler);
      else {
        certificate = await loadCertificate(core.settings.keyFolder);
        server = createHttpsServer({key: certificate.privateKey, cert: certificate.pem}, handler);
      }
      server.on("connection", (socket: Socket) => {
        connections.add(socket);
        socket.once("close", () => connections.delete(socket));
      });
      server.on("upgrade", (request: IncomingMessage, socket: Duplex, head: Buffer) => {
        const [pathname = ""] = (request.url ?? "").split("?", 1);
        if (pathname.startsWith("/socket.io/")) return;
        if (pathname === "/collaboration" && allowsOrigin(request.headers.origin))
          documents.connect(request, socket, head);
        else socket.destroy();
      });
      core.sockets.attach(server, {destroyUpgrade: false});
    }
    server.listen(boundPort, "127.0.0.1");
    await once(server, "listening");
    const bound = server.address();
    if (bound && typeof bound === "object") boundPort = bound.port;
  }

  /** Breaks every connection off, as a lost network would; clients may connect again at once. */
  function dropConnections(): void {
    for (const socket of connections) socket.destroy();
  }

  async function stop(): Promise<void> {
    const stopping = server;
    if (!stopping?.listening) return;
    const closed = once(stopping, "close");
    stopping.close();
    dropConnections();
    await closed;
  }

  return {
    core,
    start: listen,
    stop,
    /** Ends every connection and comes back at the same address with everything it knew. */
    async restart(): Promise<void> {
      await stop();
      await listen();
    },
    dropConnections,
    address,
    collaborationAddress: () => `${address().replace(/^http/, "ws")}/collaboration`,
    /** Known once an https service has started. */
    certificate(): ServiceCertificate {
      if (!certificate)
        throw new Error("The service has no certificate before it starts, or over plain http.");
      return certificate;
    },
    /** The mails with sign-in links, oldest first. */
    outbox: signIn(core).outbox,
    requests: log.requests,
    disturbNext: log.disturbNext,
    /** Signs an account in without a mail; it is made when there is none with this address. */
    signIn: (email: string, name = "") => people.signIn(people.userFor(email, name)),
    /** With false, the collaboration socket opens and then never says a word. */
    answerCollaboration: documents.setAnswering,
    /** Ends a token as if it had expired. */
    expireToken: people.endToken,
  };
}

function uuidFrom(bytes: Buffer): string {
  bytes[6] = ((bytes[6] ?? 0) & 0x0f) | 0x40;
  bytes[8] = ((bytes[8] ?? 0) & 0x3f) | 0x80;
  return bytes.toString("hex").replace(/^(.{8})(.{4})(.{4})(.{4})(.{12})$/, "$1-$2-$3-$4-$5");
}
