import {type ChildProcess, spawn} from "node:child_process";
import {createConnection} from "node:net";
import {join} from "node:path";
import type {Readable, Writable} from "node:stream";
import {setTimeout as delay} from "node:timers/promises";
import {findChromium} from "#scripts/chromium.ts";
import type {Protocol} from "../../node_modules/playwright-core/types/protocol.d.ts";

export type {Protocol};

type Method = keyof Protocol.CommandParameters;
type EventName = keyof Protocol.Events;
type Parsed = ReturnType<typeof JSON.parse>;

/** One page, or the browser itself, as its developer tools show it. */
export interface DevtoolsSession {
  send<M extends Method>(
    method: M,
    params?: Protocol.CommandParameters[M],
  ): Promise<Protocol.CommandReturnValues[M]>;
  /** Sends without an answer: for orders that lose their meaning when the page is gone. */
  tell<M extends Method>(method: M, params?: Protocol.CommandParameters[M]): void;
  on<E extends EventName>(event: E, listener: (payload: Protocol.Events[E]) => void): void;
}

export interface Browser extends DevtoolsSession {
  attach(targetId: string): Promise<DevtoolsSession>;
  /** Where a second client, such as a test, finds the same pages. */
  readonly address: Promise<string>;
}

const PATIENCE_MS = 5000;

const FLAGS = [
  "--headless",
  "--remote-debugging-pipe",
  "--remote-debugging-port=0",
  "--no-startup-window",
  "--no-first-run",
  "--disable-background-networking",
  "--disable-component-update",
  "--disable-sync",
  "--disable-quic",
  "--disable-gpu",
  "--password-store=basic",
  // Pages behind other windows keep their timers and frames, as hidden desktop windows under test must.
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  // The service under test answers on a loopback address.
  "--disable-features=LocalNetworkAccessChecks,Translate,MediaRouter,OptimizationHints",
];

/**
 * Starts a browser of this process's own, which accepts one certificate besides the usual ones. It is steered
 * through a pipe that closes with this process, however that ends, and then the browser ends too.
 */
export async function startBrowser(profile: string, switches: readonly string[]): Promise<Browser> {
  await untilFree(profile);
  const flags = [
    ...FLAGS,
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ...switches,
    `--user-data-dir=${profile}`,
  ];
  const child = spawn(findChromium(), flags, {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  let complaints = "";
  const address = new Promise<string>(resolve => {
    child.stderr?.on("data", chunk => {
      complaints += chunk;
      const [, found] = /^DevTools listening on (\S+)\s/m.exec(complaints) ?? [];
      if (found) resolve(found);
      complaints = complaints.slice(-4000);
    });
  });

  const waiting = new Map<number, {resolve(result: Parsed): void; reject(error: Error): void}>();
  const listeners = new Map<string, ((payload: Parsed) => void)[]>();
  let lastId = 0;

  child.on("exit", () => {
    for (const {reject} of waiting.values()) reject(new Error("The browser is gone."));
    waiting.clear();
    console.error(`The browser behind the desktop windows ended unexpectedly.\n${complaints}`);
    process.exit(1);
  });

  const [output, input] = pipes(child);
  // The browser may end while an order is on its way; its end is reported above.
  output.on("error", () => {});
  input.on("error", () => {});
  let rest: Buffer[] = [];
  input.on("data", (chunk: Buffer) => {
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0)) {
      receive(JSON.parse(Buffer.concat([...rest, chunk.subarray(0, end)]).toString()));
      rest = [];
      chunk = chunk.subarray(end + 1);
    }
    if (chunk.length > 0) rest.push(chunk);
  });

  function receive(message: Parsed) {
    const request = waiting.get(message.id);
    if (request) {
      waiting.delete(message.id);
      if (message.error) request.reject(new Error(message.error.message));
      else request.resolve(message.result);
      return;
    }
    for (const listener of listeners.get(`${message.sessionId ?? ""} ${message.method}`) ?? [])
      listener(message.params);
  }

  function session(sessionId?: string): DevtoolsSession {
    const send: DevtoolsSession["send"] = (method, params) =>
      new Promise((resolve, reject) => {
        if (child.exitCode !== null) return reject(new Error("The browser is gone."));
        lastId += 1;
        waiting.set(lastId, {resolve, reject});
        output.write(`${JSON.stringify({id: lastId, method, params, sessionId})}\0`);
      });
    return {
      send,
      tell: (method, params) => {
        send(method, params).catch(() => {});
      },
      on: (event, listener) => {
        const key = `${sessionId ?? ""} ${event}`;
        listeners.set(key, [...(listeners.get(key) ?? []), listener]);
      },
    };
  }

  const browser = session();
  return {
    ...browser,
    attach: async targetId =>
      session((await browser.send("Target.attachToTarget", {targetId, flatten: true})).sessionId),
    address,
  };
}

/** A browser that ended with its process may still be writing down what its pages stored. */
async function untilFree(profile: string): Promise<void> {
  const end = performance.now() + PATIENCE_MS;
  while (performance.now() < end) {
    const socket = createConnection(join(profile, "SingletonSocket"));
    const isInUse = await new Promise(resolve => {
      socket.on("connect", () => resolve(true)).on("error", () => resolve(false));
    });
    socket.destroy();
    if (!isInUse) return;
    await delay(20);
  }
  throw new Error("Another browser still uses the pages' storage.");
}

function pipes(child: ChildProcess): [Writable, Readable] {
  const [, , , output, input] = child.stdio;
  if (!output || !("write" in output) || !input || !("read" in input))
    throw new Error("The browser started without its pipes.");
  return [output, input];
}
