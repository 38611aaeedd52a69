import {type ChildProcess, spawn} from "node:child_process";
import {createConnection} from "node:net";
import {join} from "node:path";
import type {Readable, Writable} from "node:stream";
import {setTimeout as delay} from "node:timers/promises";
import {EXTRA_RENDERER_FEATURES, findChromium, WAIT_TIMEOUT_MS} from "#standins/chromium.ts";
import type {Protocol} from "../../../node_modules/playwright-core/types/protocol.d.ts";

export type {Protocol};

type Method = keyof Protocol.CommandParameters;
type EventName = keyof Protocol.Events;
type Parsed = ReturnType<typeof JSON.parse>;

/** A Chrome DevTools Protocol session for one page or for the browser. */
export interface DevtoolsSession {
  send<M extends Method>(
    method: M,
    params?: Protocol.CommandParameters[M],
  ): Promise<Protocol.CommandReturnValues[M]>;
  /** Fire and forget, for commands that do not matter once the page has closed. */
  notify<M extends Method>(method: M, params?: Protocol.CommandParameters[M]): void;
  on<E extends EventName>(event: E, listener: (payload: Protocol.Events[E]) => void): void;
}

export interface Browser extends DevtoolsSession {
  attach(targetId: string): Promise<DevtoolsSession>;
  /** The WebSocket URL at which a second client, such as Playwright, can attach. */
  readonly address: Promise<string>;
}

/** Electron enables Blink features for each window, and Chromium only for all of them. */
export const BLINK_FEATURES = "BlockingFocusWithoutUserActivation";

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
  "--use-mock-keychain",
  `--enable-blink-features=${BLINK_FEATURES}`,
  // Keep timers and animation frames running in hidden and occluded windows.
  "--disable-background-timer-throttling",
  "--disable-backgrounding-occluded-windows",
  "--disable-renderer-backgrounding",
  // The stand-in service listens on loopback.
  `--disable-features=LocalNetworkAccessChecks,Translate,MediaRouter,OptimizationHints,${EXTRA_RENDERER_FEATURES.join()}`,
];

/**
 * Launches a private Chromium with extra command-line `switches`. It ends with this process, as if it were part of it:
 * it exits cleanly after an orderly exit, and crashes when this process does.
 */
export async function startBrowser(profile: string, switches: readonly string[]): Promise<Browser> {
  await waitForProfileUnlock(profile);
  const flags = [
    ...FLAGS,
    ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
    ...switches,
    `--user-data-dir=${profile}`,
  ];
  const child = spawn(findChromium(), flags, {
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  let stderr = "";
  const address = new Promise<string>(resolve => {
    child.stderr?.on("data", chunk => {
      stderr += chunk;
      const [, found] = /^DevTools listening on (\S+)\s/m.exec(stderr) ?? [];
      if (found) resolve(found);
      stderr = stderr.slice(-4000);
    });
  });

  const pending = new Map<number, {resolve(result: Parsed): void; reject(error: Error): void}>();
  const listeners = new Map<string, ((payload: Parsed) => void)[]>();
  let lastId = 0;

  child.on("exit", () => {
    for (const {reject} of pending.values()) reject(new Error("The browser is gone."));
    pending.clear();
    console.error(`The browser behind the desktop windows ended unexpectedly.\n${stderr}`);
    process.exit(1);
  });

  crashTogether(child);
  const [output, input] = pipes(child);
  // Chromium may exit mid-command; the exit handler above reports that.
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
  // Sharing the stream with the watcher has paused it.
  input.resume();

  function receive(message: Parsed) {
    const request = pending.get(message.id);
    if (request) {
      pending.delete(message.id);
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
        pending.set(lastId, {resolve, reject});
        output.write(`${JSON.stringify({id: lastId, method, params, sessionId})}\0`);
      });
    return {
      send,
      notify: (method, params) => {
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

/**
 * Kills Chromium when this process ends without an exit event. Otherwise Chromium would notice the closed pipes and
 * write the pages' storage to disk, which a crash of Electron loses. The watcher holds the pipes open until then.
 */
function crashTogether(chromium: ChildProcess): void {
  const watcher = spawn("sh", ["-c", `read -r _; kill -9 ${chromium.pid}`], {
    stdio: ["pipe", "ignore", "ignore", ...chromium.stdio.slice(3)],
  });
  process.on("exit", () => watcher.kill("SIGKILL"));
}

/** The previous run's Chromium may still be flushing storage to the profile. */
async function waitForProfileUnlock(profile: string): Promise<void> {
  const end = performance.now() + WAIT_TIMEOUT_MS;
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
