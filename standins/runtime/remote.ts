import type {Socket} from "node:net";
import {createInterface} from "node:readline";
import {setTimeout as delay} from "node:timers/promises";
import {type BrowserContext, chromium, type Page} from "playwright-core";
import {WAIT_TIMEOUT_MS} from "#standins/chromium.ts";
import type {ControlHandshake, ControlReply, ControlRequest, Controls} from "./controls.ts";

const POLL_INTERVAL_MS = 20;

type Remote<Operations> = {
  readonly [Name in keyof Operations]: Operations[Name] extends (...args: infer Args) => infer Result
    ? (...args: Args) => Promise<Awaited<Result>>
    : never;
};

export type WindowSnapshot = Awaited<ReturnType<Controls["windows"]>>[number];

/** A test's handle on a running app process: its controls, and Playwright pages for its windows. */
export interface DesktopProcess extends Remote<Controls> {
  readonly pid: number;
  /** Waits for the n-th visible window (from 0), or the first match, and returns its loaded page. */
  window(which?: number | ((window: WindowSnapshot) => boolean)): Promise<Page>;
}

/** Polls until `probe` returns something other than undefined. */
export async function waitFor<T>(
  what: string,
  probe: () => Promise<T | undefined> | T | undefined,
): Promise<T> {
  const end = performance.now() + WAIT_TIMEOUT_MS;
  while (true) {
    const found = await probe();
    if (found !== undefined) return found;
    if (performance.now() > end)
      throw new Error(`Timed out after ${WAIT_TIMEOUT_MS / 1000} s waiting for ${what}.`);
    await delay(POLL_INTERVAL_MS);
  }
}

/** The test's end of the control socket. */
export async function connectToProcess(socket: Socket): Promise<DesktopProcess> {
  const pending = new Map<number, {resolve(value: unknown): void; reject(error: Error): void}>();
  const lines = createInterface(socket);
  let lastId = 0;

  // A killed process resets the connection. readline re-emits the socket's error; "close" reports it below.
  lines.on("error", () => {});
  socket
    .on("error", () => {})
    .on("close", () => {
      for (const {reject} of pending.values()) reject(new Error("The desktop program ended."));
      pending.clear();
    });
  const handshake = await new Promise<ControlHandshake>(resolve =>
    lines.once("line", line => resolve(JSON.parse(line))),
  );
  lines.on("line", line => {
    const reply: ControlReply = JSON.parse(line);
    const request = pending.get(reply.id);
    pending.delete(reply.id);
    if ("error" in reply) request?.reject(new Error(reply.error));
    else request?.resolve(reply.value);
  });

  const call = (name: ControlRequest["name"], args: unknown[]) =>
    new Promise<unknown>((resolve, reject) => {
      if (socket.destroyed) return reject(new Error("The desktop program ended."));
      lastId += 1;
      pending.set(lastId, {resolve, reject});
      socket.write(`${JSON.stringify({id: lastId, name, args} satisfies ControlRequest)}\n`);
    });

  const findPage = createPageFinder(handshake.browser);
  const process: Pick<DesktopProcess, "pid" | "window"> = {
    pid: handshake.pid,
    window: async (which = 0) => {
      const page = await waitFor(
        `window ${typeof which === "number" ? which : "matching the predicate"}`,
        async () => {
          const shown = (await remote.windows()).filter(({isVisible}) => isVisible);
          const snapshot = typeof which === "number" ? shown[which] : shown.find(which);
          return snapshot && findPage(snapshot.page);
        },
      );
      await page.waitForLoadState();
      return page;
    },
  };
  // Every other member is a remote call to the process.
  const remote = new Proxy(process, {
    get: (own, name) =>
      typeof name === "symbol" || name === "then" || name in own
        ? Reflect.get(own, name)
        : (...args: unknown[]) => call(name as ControlRequest["name"], args),
  }) as DesktopProcess;
  return remote;
}

/** Finds Playwright pages by CDP target id. */
function createPageFinder(address: string): (targetId: string) => Promise<Page | undefined> {
  let connected: Promise<BrowserContext | undefined> | undefined;
  const targetIds = new WeakMap<Page, string>();
  return async targetId => {
    connected ??= connect(address);
    const context = await connected;
    if (!context) return undefined;
    for (const page of context.pages()) {
      if (!targetIds.has(page)) {
        const session = await context.newCDPSession(page);
        targetIds.set(page, (await session.send("Target.getTargetInfo")).targetInfo.targetId);
        await session.detach();
      }
      if (targetIds.get(page) === targetId) return page;
    }
    return undefined;
  };
}

async function connect(address: string): Promise<BrowserContext | undefined> {
  const [context] = (await chromium.connectOverCDP(address)).contexts();
  context?.setDefaultTimeout(WAIT_TIMEOUT_MS);
  // Playwright auto-dismisses dialogs that have no listener, but `beforeunload` is the main process's to handle.
  context?.on("dialog", dialog => {
    if (dialog.type() !== "beforeunload") dialog.dismiss().catch(() => {});
  });
  return context;
}
