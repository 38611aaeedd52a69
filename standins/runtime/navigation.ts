import type {EventEmitter} from "node:events";
import {toPage, toShell} from "./addresses.ts";
import type {DevtoolsSession} from "./devtools.ts";
import type {PageTarget} from "./page-target.ts";
import {preventable} from "./playing.ts";

const ERROR_CODES: Readonly<Record<string, number>> = {
  ERR_ABORTED: -3,
  ERR_UNEXPECTED: -9,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
};

/** Every page begins with an empty document, which nobody loaded. */
const EMPTY = "about:blank";

interface Load {
  readonly address: string;
  resolve(): void;
  reject(error: Error): void;
}

const withoutFragment = (address: string) => address.replace(/#.*$/s, "");

/**
 * The documents that a page shows. For each, in order:
 *
 * | who starts it | what the shell hears |
 * |---|---|
 * | the shell | `did-start-navigation`, `did-navigate`, then `did-finish-load` or `did-fail-load` |
 * | the page | the same, with `will-navigate` second, which can end it there |
 */
export function createNavigation(target: PageTarget, emitter: EventEmitter) {
  let load: Load | undefined;
  /** The address that the shell itself is loading: the page did not ask for it. */
  let expected: string | undefined;
  let documentId = "";

  function settle(): Load | undefined {
    const settled = load;
    load = undefined;
    expected = undefined;
    return settled;
  }

  function fail(description: string): void {
    const failed = settle();
    if (!failed) return;
    const url = toShell(failed.address);
    const code = ERROR_CODES[description] ?? -2;
    emitter.emit("did-fail-load", preventable(), code, description, url, true, 0, 0);
    const error = new Error(`${description} (${code}) loading '${url}'`);
    failed.reject(Object.assign(error, {errno: code, code: description, url}));
  }

  function started(url: string, isSameDocument: boolean): void {
    const details = preventable({url, isSameDocument, isMainFrame: true});
    emitter.emit("did-start-navigation", details, url, isSameDocument, true, 0, 0);
  }

  /** Starts a load of the shell's own. A page that is still loading gives way to it. */
  function start(
    address: string,
    begin: (session: DevtoolsSession) => Promise<{errorText?: string}>,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      fail("ERR_ABORTED");
      const own: Load = {address, resolve, reject};
      load = own;
      target.run(session => {
        expected = withoutFragment(address);
        begin(session)
          .catch(() => ({errorText: "ERR_FAILED"}))
          .then(({errorText}) => {
            if (load === own && errorText) fail(errorText.replace(/^net::/, ""));
          });
      });
    });
  }

  return {
    load: (address: string) => {
      const url = toPage(address);
      return start(url, session => session.send("Page.navigate", {url}));
    },
    reload: (address: string) =>
      start(toPage(address), async session => {
        await session.send("Page.reload");
        return {};
      }),
    abort: () => fail("ERR_ABORTED"),

    /** Whether the page may leave for this document. */
    admits: (address: string) => {
      if (expected === withoutFragment(address)) return true;
      const url = toShell(address);
      const leave = preventable({url, isSameDocument: false, isMainFrame: true});
      emitter.emit("will-navigate", leave, url, false, true, 0, 0);
      return !leave.defaultPrevented;
    },

    listen: (session: DevtoolsSession) => {
      session.on("Page.frameStartedNavigating", ({frameId, url, navigationType}) => {
        if (target.isMainFrame(frameId) && !/samedocument/i.test(navigationType))
          started(toShell(url), false);
      });
      session.on("Page.frameNavigated", ({frame}) => {
        if (!target.isMainFrame(frame.id)) return;
        documentId = frame.unreachableUrl || frame.url === EMPTY ? "" : frame.loaderId;
        if (documentId) emitter.emit("did-navigate", preventable(), toShell(frame.url), 200, "OK");
      });
      session.on("Page.navigatedWithinDocument", ({frameId, url}) => {
        if (!target.isMainFrame(frameId)) return;
        started(toShell(url), true);
        emitter.emit("did-navigate-in-page", preventable(), toShell(url), true);
      });
      session.on("Page.lifecycleEvent", ({frameId, loaderId, name}) => {
        if (name !== "load" || !target.isMainFrame(frameId) || loaderId !== documentId) return;
        const finished = settle();
        emitter.emit("did-finish-load", preventable());
        finished?.resolve();
      });
    },
  };
}
