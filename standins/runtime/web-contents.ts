/*
 * Drives one browser page over DevTools sessions and shows it to the program as Electron's
 * `webContents`. Session events keep the maps of frames and script contexts current and are passed
 * on as Electron events; calls on `contents` go the other way, as protocol commands or through
 * `navigation`. A message from the page script arrives by a binding, is matched to its context and
 * frame, and an invoke is answered into that same context. Closing, crashing and discarding share
 * the flags `crashed` and `destroyed` and the pending `answerClose`.
 */
import {once} from "node:events";
import {readFileSync} from "node:fs";
import type {
  HandlerDetails,
  IpcMainInvokeEvent,
  RenderProcessGoneDetails,
  WebContents,
  WebFrameMain,
  WebPreferences,
  WindowOpenHandlerResponse,
} from "electron";
import {toShell} from "./addresses.ts";
import {copying} from "./copying.ts";
import type {Browser, DevtoolsSession} from "./devtools.ts";
import type {Invoke} from "./ipc.ts";
import {createNavigation} from "./navigation.ts";
import {CONNECTION, type PageMessage, pageScript} from "./page-script.ts";
import {createPageTarget, type PageTarget, type Size} from "./page-target.ts";
import {emitterOf, playing, preventable} from "./playing.ts";

const EVENTS = [
  "destroyed",
  "did-fail-load",
  "did-finish-load",
  "did-navigate",
  "did-navigate-in-page",
  "did-start-navigation",
  "page-title-updated",
  "preload-error",
  "render-process-gone",
  "responsive",
  "unresponsive",
  "will-attach-webview",
  "will-navigate",
  "will-prevent-unload",
];

export type GoneReason = RenderProcessGoneDetails["reason"];

/** A window's page: the object that the shell holds, and what the window, the browser and a test ask of it. */
export interface Page
  extends Pick<PageTarget, "id" | "isMainFrame" | "setLook" | "setSize" | "setOnline" | "discard"> {
  readonly contents: WebContents;
  /** Asks the page to go, and answers whether it went: it may ask its user to stay. */
  close(): Promise<boolean>;
  endProcess(reason: GoneReason): Promise<void>;
  /** Whether the page may leave for this document. */
  admits(address: string): boolean;
  /** A request as it comes from the frame that shows this address. */
  requestFrom(address: string): IpcMainInvokeEvent;
  /** Does to the page what an item of the Edit menu says. */
  edit(command: string): void;
}

export interface PageOptions {
  readonly id: number;
  readonly browser: Browser;
  readonly preferences: WebPreferences;
  readonly size: Size;
  readonly invoke: Invoke;
  readonly onGone: () => void;
}

/** A frame's object stands for one document of it; the next document has another. */
const frameAt = (url: string) => playing<WebFrameMain>("WebFrameMain", {url});
/**
 * Returned for the main frame while a page has none: before its first navigation and after a
 * crash. This way `mainFrame().url` can be read at any time.
 */
const NO_FRAME = frameAt("");

export function createPage({id, browser, preferences, size, invoke, onGone}: PageOptions): Page {
  const emitter = emitterOf("webContents", EVENTS);
  const frames = new Map<string, WebFrameMain>();
  // Keyed by the number that binding calls carry. The `uniqueId` is kept for replies, because a
  // plain context number can come up again in another renderer process.
  const contexts = new Map<number, {readonly frameId: string; readonly uniqueId: string}>();
  let openHandler: ((details: HandlerDetails) => WindowOpenHandlerResponse) | undefined;
  let title = "";
  // What the next crash is reported as. `endProcess` changes it beforehand, and a load after the
  // crash puts it back.
  let goneReason: GoneReason = "crashed";
  let crashed = false;
  let destroyed = false;
  // Settles the pending `close()`. Until a close is asked for it does nothing, so the handlers
  // below can call it without checking.
  let answerClose = (_closed: boolean) => {};

  // The preload file is read once, while the page is being created: a missing file throws out of
  // `createPage`, and a later change on disk does not reach this page.
  const target = createPageTarget({
    browser,
    size,
    script: pageScript(preferences.preload ? readFileSync(preferences.preload, "utf8") : "", {
      argv: [process.execPath, ...(preferences.additionalArguments ?? [])],
      platform: process.platform,
    }),
    onSession: listen,
    onGone: () => {
      // The end is reported once. `destroyed` is set before the event, so its listeners already
      // find `isDestroyed()` true, and a waiting `close()` learns that the page went before the
      // window cleans up.
      if (destroyed) return;
      navigation.abort();
      destroyed = true;
      emitter.emit("destroyed");
      answerClose(true);
      onGone();
    },
  });
  // `listen` and `onGone` use this constant, so neither may run before this line;
  // `createPageTarget` must not call them while it is still building the target.
  const navigation = createNavigation(target, emitter);

  const mainFrame = () => [...frames].find(([frameId]) => target.isMainFrame(frameId))?.[1] ?? NO_FRAME;

  function listen(session: DevtoolsSession): void {
    session.on("Runtime.executionContextCreated", ({context}) => {
      const {frameId} = context.auxData ?? {};
      if (typeof frameId === "string") contexts.set(context.id, {frameId, uniqueId: context.uniqueId});
    });
    // Messages still under way from the old document then find no context, and `receive` drops
    // them.
    session.on("Runtime.executionContextsCleared", () => contexts.clear());
    session.on("Runtime.bindingCalled", ({name, payload, executionContextId}) => {
      if (name === CONNECTION) receive(JSON.parse(payload), executionContextId);
    });
    session.on("Page.frameNavigated", ({frame}) => {
      // A new main document takes its embedded frames and its title with it. Without the clearing,
      // `requestFrom` could still find a frame of the document before.
      if (target.isMainFrame(frame.id)) {
        frames.clear();
        title = "";
      }
      frames.set(frame.id, frameAt(toShell(frame.url)));
    });
    session.on("Page.navigatedWithinDocument", ({frameId, url}) => {
      // The document stays the same here, so its frame object is changed in place, and a request
      // that already holds it sees the new address. A real navigation replaces the object instead.
      const frame = frames.get(frameId);
      if (frame) Object.assign(frame, {url: toShell(url)});
    });
    session.on("Page.frameDetached", ({frameId}) => frames.delete(frameId));
    navigation.listen(session);

    session.on("Page.windowOpen", ({url}) => askToOpen(url));
    session.on("Page.javascriptDialogOpening", ({type}) => {
      // As in Electron, preventing `will-prevent-unload` means leaving in spite of the page's
      // wish. Otherwise the dialog is declined, the page stays, and a pending close is answered
      // with false.
      if (type !== "beforeunload") return;
      const leave = preventable();
      emitter.emit("will-prevent-unload", leave);
      session.tell("Page.handleJavaScriptDialog", {accept: leave.defaultPrevented});
      if (!leave.defaultPrevented) answerClose(false);
    });
    session.on("Inspector.targetCrashed", () => {
      // The state is cleared before the event, so a listener that asks for the address or loads
      // again does not meet frames of the dead process.
      crashed = true;
      contexts.clear();
      frames.clear();
      navigation.abort();
      emitter.emit("render-process-gone", preventable(), {reason: goneReason, exitCode: 5});
    });
  }

  function receive(message: PageMessage, contextId: number): void {
    const context = contexts.get(contextId);
    if (!context) return;
    if (message.type === "title") {
      title = message.title;
      emitter.emit("page-title-updated", preventable(), title, true);
    } else if (message.type === "open") askToOpen(message.url);
    else if (message.type === "preload-error") {
      console.error(`Unable to load preload script: ${preferences.preload}\n${message.text}`);
      emitter.emit("preload-error", preventable(), preferences.preload, new Error(message.text));
    } else if (message.type === "invoke") {
      const {id: request, channel} = message;
      // Arguments that do not decode to a list become an empty one. The `catch` stands after the
      // encoding of the value, so a result that cannot be written is sent as a refusal too, and
      // the page's promise does not hang. The reply names the context the request came from, not
      // whichever document is shown by then.
      const args = copying.read(message.args);
      invoke(requestFrom(frames.get(context.frameId)), channel, Array.isArray(args) ? args : [])
        .then(value => ({type: "answer" as const, id: request, value: copying.write(value)}))
        .catch(error => ({type: "refusal" as const, id: request, text: String(error)}))
        .then(reply => target.deliver(reply, context.uniqueId));
    }
  }

  // A frame that is no longer known gives a `senderFrame` of null, which handlers must expect.
  function requestFrom(senderFrame: WebFrameMain | null = null): IpcMainInvokeEvent {
    return {...preventable(), type: "frame", frameId: 0, processId: 0, sender: contents, senderFrame};
  }

  /** No page gets a window of its own: the shell may only take note of the address. */
  function askToOpen(address: string): void {
    const answer = openHandler?.({
      url: toShell(address),
      frameName: "",
      features: "",
      disposition: "foreground-tab",
      referrer: {url: mainFrame().url, policy: "strict-origin-when-cross-origin"},
    });
    // Having no handler counts as not denying, so a page that opens a window before the shell has
    // set one also ends here.
    if (answer?.action !== "deny") throw new Error("The stand-in runtime opens no windows for pages.");
  }

  const contents = playing<WebContents>(
    "webContents",
    {
      id,
      get mainFrame() {
        return mainFrame();
      },
      isDestroyed: () => destroyed,
      isCrashed: () => crashed,
      getURL: () => mainFrame().url,
      getTitle: () => title,
      loadURL: address => {
        // A crashed target cannot navigate, so it is replaced before the load. The reason is reset
        // as well; otherwise a later crash would be reported with that of an earlier `endProcess`.
        if (crashed) {
          crashed = false;
          goneReason = "crashed";
          target.replace();
        }
        return navigation.load(address);
      },
      reload: () => {
        // `reload` returns nothing to its caller, so a failed load is caught here instead of
        // becoming an unhandled rejection. The failure does not reach the program through this
        // call.
        navigation.reload(mainFrame().url).catch(() => {});
      },
      send: (channel, ...args) => target.deliver({type: "event", channel, args: copying.write(args)}),
      executeJavaScript: (expression, userGesture = false) =>
        new Promise((resolve, reject) =>
          target.run(session => {
            // Waits for a promise the expression yields and brings the result back as plain data.
            // An exception becomes a rejection with its description, or with the protocol's
            // general text when it has none.
            session
              .send("Runtime.evaluate", {expression, userGesture, awaitPromise: true, returnByValue: true})
              .then(({result, exceptionDetails}) => {
                if (!exceptionDetails) return resolve(result.value);
                reject(new Error(exceptionDetails.exception?.description ?? exceptionDetails.text));
              }, reject);
          }),
        ),
      setWindowOpenHandler: handler => {
        openHandler = handler;
      },
    },
    {emitter, isDestroyed: () => destroyed},
  );

  return {
    ...target,
    contents,
    close: () =>
      new Promise(resolve => {
        // The resolver is stored before the page is asked, so no answer can come too early. There
        // is room for one: a second call would take the place of the first, whose promise would
        // then stay open. A crashed page can no longer be asked and is discarded, which leads to
        // true through `onGone`.
        answerClose = resolve;
        if (crashed) target.discard();
        else target.run(session => session.tell("Page.close"));
      }),
    endProcess: async reason => {
      // Both the reason and the listener must be in place before the crash is asked for, or the
      // event could carry the wrong reason or be missed.
      goneReason = reason;
      const ended = once(emitter, "render-process-gone");
      target.run(session => session.tell("Page.crash"));
      await ended;
    },
    admits: navigation.admits,
    requestFrom: address => {
      // Addresses are compared exactly, in the form the shell sees. If several frames show the
      // same one, the first in the map is taken.
      const frame = [...frames.values()].find(({url}) => url === address);
      if (!frame) throw new Error(`No frame of the page shows ${address}.`);
      return requestFrom(frame);
    },
    edit: command =>
      target.run(session =>
        session.tell("Input.dispatchKeyEvent", {type: "rawKeyDown", commands: [command]}),
      ),
  };
}
