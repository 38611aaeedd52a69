import type {Socket} from "node:net";
import {createInterface} from "node:readline";
import {setTimeout as delay} from "node:timers/promises";
import {type BrowserContext, chromium, type Page} from "playwright-core";
import type {ControlGreeting, ControlReply, ControlRequest, Controls} from "./controls.ts";

const PATIENCE_MS = 15_000;
const LOOK_AGAIN_MS = 20;

type Remote<Operations> = {
  readonly [Name in keyof Operations]: Operations[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

export type WindowFacts = Awaited<ReturnType<Controls["windows"]>>[number];

/** A running process of the desktop program: what its user and its system can do to it, and its windows' pages. */
export interface DesktopProcess extends Remote<Controls> {
  readonly pid: number;
  /** The page of a window, once that is shown and loaded: the n-th (from 0), or the first that fits. */
  window(which?: number | ((window: WindowFacts) => boolean)): Promise<Page>;
}

/** Asks again until there is an answer. */
export async function waitFor<T>(
  what: string,
  look: () => Promise<T | undefined> | T | undefined,
): Promise<T> {
  const end = performance.now() + PATIENCE_MS;
  while (true) {
    const found = await look();
    if (found !== undefined) return found;
    if (performance.now() > end) throw new Error(`There was no ${what} within ${PATIENCE_MS / 1000} s.`);
    await delay(LOOK_AGAIN_MS);
  }
}

/** The test's end of the socket on which a process of the program is steered. */
export async function steerProcess(socket: Socket): Promise<DesktopProcess> {
  const waiting = new Map<number, {resolve(value: unknown): void; reject(error: Error): void}>();
  const lines = createInterface(socket);
  let lastId = 0;

  // A killed process resets the connection. readline re-emits the socket's error; "close" reports it below.
  lines.on("error", () => {});
  socket
    .on("error", () => {})
    .on("close", () => {
      for (const {reject} of waiting.values()) reject(new Error("The desktop program ended."));
      waiting.clear();
    });
  const greeting = await new Promise<ControlGreeting>(resolve =>
    lines.once("line", line => resolve(JSON.parse(line))),
  );
  lines.on("line", line => {
    const reply: ControlReply = JSON.parse(line);
    const request = waiting.get(reply.id);
    waiting.delete(reply.id);
    if ("error" in reply) request?.reject(new Error(reply.error));
    else request?.resolve(reply.value);
  });

  const ask = (name: ControlRequest["name"], args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      if (socket.destroyed) return reject(new Error("The desktop program ended."));
      lastId += 1;
      waiting.set(lastId, {resolve, reject});
      socket.write(`${JSON.stringify({id: lastId, name, args} satisfies ControlRequest)}\n`);
    });

  const findPage = createPageFinder(greeting.browser);
  const process: Pick<DesktopProcess, "pid" | "window"> = {
    pid: greeting.pid,
    window: async (which = 0) => {
      const page = await waitFor(`window ${typeof which === "number" ? which : "that fits"}`, async () => {
        const shown = (await remote.windows()).filter(({isVisible}) => isVisible);
        const facts = typeof which === "number" ? shown[which] : shown.find(which);
        return facts && findPage(facts.page);
      });
      await page.waitForLoadState();
      return page;
    },
  };
  // Everything but these two is asked of the process itself.
  const remote = new Proxy(process, {
    get: (own, name) =>
      typeof name === "symbol" || name === "then" || name in own
        ? Reflect.get(own, name)
        : (...args: unknown[]) => ask(name as ControlRequest["name"], args),
  }) as DesktopProcess;
  return remote;
}

/** Finds the pages of a browser by the names that the stand-in runtime knows them by. */
function createPageFinder(address: string): (targetId: string) => Promise<Page | undefined> {
  let connected: Promise<BrowserContext | undefined> | undefined;
  const names = new WeakMap<Page, string>();
  return async targetId => {
    connected ??= connect(address);
    const context = await connected;
    if (!context) return undefined;
    for (const page of context.pages()) {
      if (!names.has(page)) {
        const session = await context.newCDPSession(page);
        names.set(page, (await session.send("Target.getTargetInfo")).targetInfo.targetId);
        await session.detach();
      }
      if (names.get(page) === targetId) return page;
    }
    return undefined;
  };
}

async function connect(address: string): Promise<BrowserContext | undefined> {
  const [context] = (await chromium.connectOverCDP(address)).contexts();
  // A page's question about leaving is the shell's to answer; this client would answer it by itself.
  context?.on("dialog", dialog => {
    if (dialog.type() !== "beforeunload") dialog.dismiss().catch(() => {});
  });
  return context;
}
