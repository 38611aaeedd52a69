import type {EventEmitter} from "node:events";
import {createEvent} from "../fake-api.ts";
import type {DevtoolsSession} from "./devtools.ts";
import type {PageTarget} from "./page-target.ts";
import {toAppUrl, toChromiumUrl} from "./urls.ts";

const ERROR_CODES: Readonly<Record<string, number>> = {
  ERR_ABORTED: -3,
  ERR_UNEXPECTED: -9,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
};

/** The initial document of every page; it emits no navigation events. */
const EMPTY = "about:blank";

interface Load {
  readonly address: string;
  hasCommitted: boolean;
  resolve(): void;
  reject(error: Error): void;
}

const withoutFragment = (address: string) => address.replace(/#.*$/s, "");

/**
 * Emits a page's navigation events:
 *
 * | started by | events, in order |
 * |---|---|
 * | the main process | `did-start-navigation`, `did-navigate`, then `did-finish-load` or `did-fail-load` |
 * | the page | the same, with a cancellable `will-navigate` second |
 */
export function createNavigation(target: PageTarget, emitter: EventEmitter) {
  let load: Load | undefined;
  /** The URL that the main process is loading, for which `will-navigate` is not emitted. */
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
    const url = toAppUrl(failed.address);
    const code = ERROR_CODES[description] ?? -2;
    emitter.emit("did-fail-load", createEvent(), code, description, url, true, 0, 0);
    const error = new Error(`${description} (${code}) loading '${url}'`);
    failed.reject(Object.assign(error, {errno: code, code: description, url}));
  }

  function started(url: string, isSameDocument: boolean): void {
    const details = createEvent({url, isSameDocument, isMainFrame: true});
    emitter.emit("did-start-navigation", details, url, isSameDocument, true, 0, 0);
  }

  /** Starts a load for the main process, aborting any load in progress. */
  function start(
    address: string,
    begin: (session: DevtoolsSession) => Promise<{errorText?: string}>,
  ): Promise<void> {
    return new Promise((resolve, reject) => {
      const isReplacing = load?.hasCommitted === false;
      fail("ERR_ABORTED");
      const own: Load = {address, hasCommitted: false, resolve, reject};
      load = own;
      target.run(session => {
        // Unlike Electron, the DevTools protocol ignores a navigation to the URL that is already being requested.
        if (isReplacing) session.notify("Page.stopLoading");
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
      const url = toChromiumUrl(address);
      return start(url, session => session.send("Page.navigate", {url}));
    },
    reload: (address: string) =>
      start(toChromiumUrl(address), async session => {
        await session.send("Page.reload");
        return {};
      }),
    abort: () => fail("ERR_ABORTED"),

    /** Emits `will-navigate` for page-initiated navigations and returns whether to proceed. */
    allowsNavigation: (address: string) => {
      if (expected === withoutFragment(address)) return true;
      const url = toAppUrl(address);
      const event = createEvent({url, isSameDocument: false, isMainFrame: true});
      emitter.emit("will-navigate", event, url, false, true, 0, 0);
      return !event.defaultPrevented;
    },

    listen: (session: DevtoolsSession) => {
      session.on("Page.frameStartedNavigating", ({frameId, url, navigationType}) => {
        if (target.isMainFrame(frameId) && !/samedocument/i.test(navigationType))
          started(toAppUrl(url), false);
      });
      session.on("Page.frameNavigated", ({frame}) => {
        if (!target.isMainFrame(frame.id)) return;
        if (load) load.hasCommitted = true;
        documentId = frame.unreachableUrl || frame.url === EMPTY ? "" : frame.loaderId;
        if (documentId) emitter.emit("did-navigate", createEvent(), toAppUrl(frame.url), 200, "OK");
      });
      session.on("Page.navigatedWithinDocument", ({frameId, url}) => {
        if (!target.isMainFrame(frameId)) return;
        started(toAppUrl(url), true);
        emitter.emit("did-navigate-in-page", createEvent(), toAppUrl(url), true);
      });
      session.on("Page.lifecycleEvent", ({frameId, loaderId, name}) => {
        if (name !== "load" || !target.isMainFrame(frameId) || loaderId !== documentId) return;
        const finished = settle();
        emitter.emit("did-finish-load", createEvent());
        finished?.resolve();
      });
    },
  };
}
