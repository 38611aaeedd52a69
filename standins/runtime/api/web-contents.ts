/*
 * Drives one window's page in Chromium over DevTools sessions and presents it to the app as
 * Electron's `webContents`. `createPageTarget` hands its sessions to `listen`, whose handlers keep
 * the maps of frames and script contexts current and turn protocol events into emitter events.
 * Messages from the page arrive through a binding and go to `receive`; `invoke` replies return to
 * the context that asked. Crashing and closing share a few flags, set before the matching event is
 * emitted so that listeners read the new state.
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
import {BLINK_FEATURES, type Browser, type DevtoolsSession} from "../chromium/devtools.ts";
import {createNavigation} from "../chromium/navigation.ts";
import {BINDING_NAME, type PageMessage, pageScript} from "../chromium/page-script.ts";
import {createPageTarget, type PageTarget, type Size} from "../chromium/page-target.ts";
import {serializer} from "../chromium/serializer.ts";
import {toAppUrl} from "../chromium/urls.ts";
import {createEvent, fakeApi, strictEmitter} from "../fake-api.ts";
import type {Invoke} from "./ipc.ts";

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

/** How long a page may take to close or to open its `beforeunload` prompt. Generous, because the machine may be busy. */
const CLOSE_TIMEOUT_MS = 5_000;

export type GoneReason = RenderProcessGoneDetails["reason"];

/** A window's page: its `webContents`, plus the operations that the stand-in and tests need. */
export interface Page
  extends Pick<PageTarget, "id" | "isMainFrame" | "setPresence" | "setSize" | "setOnline" | "discard"> {
  readonly contents: WebContents;
  /** Resolves to whether the page closed; `beforeunload` can keep it open. */
  close(): Promise<boolean>;
  endProcess(reason: GoneReason): Promise<void>;
  /** Returns whether the page may navigate to this URL. */
  allowsNavigation(address: string): boolean;
  /** Creates the IPC event for an `invoke` from the frame with this URL. */
  invokeEventFrom(address: string): IpcMainInvokeEvent;
  /** Runs an Edit menu command. */
  edit(command: string): void;
}

export interface PageOptions {
  readonly id: number;
  readonly browser: Browser;
  readonly preferences: WebPreferences;
  readonly size: Size;
  readonly invoke: Invoke;
  readonly onDestroyed: () => void;
}

/** Each document gets a new `WebFrameMain`. */
const frameAt = (url: string, members: Partial<WebFrameMain> = {}) =>
  fakeApi<WebFrameMain>("WebFrameMain", {url, ...members});
/**
 * Stands for the main frame while the page has none, before the first navigation and after a
 * crash. Pages can share it because only frames held in a page's map are ever changed.
 */
const NO_FRAME = frameAt("", {
  executeJavaScript: () =>
    Promise.reject(new Error("Render frame was disposed before WebFrameMain could be accessed")),
});

export function createPage({id, browser, preferences, size, invoke, onDestroyed}: PageOptions): Page {
  if (preferences.enableBlinkFeatures !== BLINK_FEATURES)
    throw new Error(`The stand-in only supports windows with enableBlinkFeatures: "${BLINK_FEATURES}".`);
  const emitter = strictEmitter("webContents", EVENTS);
  const frames = new Map<string, WebFrameMain>();
  // Keyed by the numeric context id that binding calls carry; tells which frame sent a message and
  // where its reply goes.
  const contexts = new Map<number, {readonly frameId: string; readonly uniqueId: string}>();
  let openHandler: ((details: HandlerDetails) => WindowOpenHandlerResponse) | undefined;
  let title = "";
  let goneReason: GoneReason = "crashed";
  let crashed = false;
  /** Undefined once its renderer is gone, so that each exit is reported once. */
  let latestSession: DevtoolsSession | undefined;
  let destroyed = false;
  // Settles the pending `close()`. Does nothing until the first one, since a page can also be
  // destroyed without being asked to close.
  let resolveClose = (_closed: boolean) => {};

  const target = createPageTarget({
    browser,
    size,
    script: pageScript(preferences.preload ? readFileSync(preferences.preload, "utf8") : "", {
      argv: [process.execPath, ...(preferences.additionalArguments ?? [])],
      platform: process.platform,
    }),
    onSession: listen,
    onDestroyed: () => {
      if (destroyed) return;
      navigation.abort();
      // Set before the event, so listeners already get true from `isDestroyed()`. Code awaiting
      // `close()` resumes in a later microtask, after the owner's `onDestroyed` has run.
      destroyed = true;
      emitter.emit("destroyed");
      resolveClose(true);
      onDestroyed();
    },
  });
  const navigation = createNavigation(target, emitter);

  const mainFrame = () => [...frames].find(([frameId]) => target.isMainFrame(frameId))?.[1] ?? NO_FRAME;

  function listen(session: DevtoolsSession): void {
    session.on("Runtime.executionContextCreated", ({context}) => {
      const {frameId} = context.auxData ?? {};
      if (typeof frameId === "string") contexts.set(context.id, {frameId, uniqueId: context.uniqueId});
    });
    session.on("Runtime.executionContextsCleared", () => contexts.clear());
    session.on("Runtime.bindingCalled", ({name, payload, executionContextId}) => {
      if (name === BINDING_NAME) receive(JSON.parse(payload), executionContextId);
    });
    session.on("Page.frameNavigated", ({frame}) => {
      // A new main document discards the old one's iframes and title. This must happen before the
      // new frame is stored below.
      if (target.isMainFrame(frame.id)) {
        frames.clear();
        title = "";
      }
      // `executeJavaScript` evaluates without naming a context, which means the main frame's, so
      // iframes don't get it.
      const members = target.isMainFrame(frame.id) ? {executeJavaScript} : {};
      frames.set(frame.id, frameAt(toAppUrl(frame.url), members));
    });
    session.on("Page.navigatedWithinDocument", ({frameId, url}) => {
      // The document stays the same, so its `WebFrameMain` is changed in place; code already
      // holding it sees the new URL.
      const frame = frames.get(frameId);
      if (frame) Object.assign(frame, {url: toAppUrl(url)});
    });
    session.on("Page.frameDetached", ({frameId}) => frames.delete(frameId));
    navigation.listen(session);

    session.on("Page.windowOpen", ({url}) => requestWindowOpen(url));
    session.on("Page.javascriptDialogOpening", ({type}) => {
      if (type !== "beforeunload") return;
      // Preventing this event means leaving despite the page's objection, so `defaultPrevented`
      // becomes `accept`. Otherwise the page stays and a pending `close()` resolves to false,
      // which also stops its timer.
      const event = createEvent();
      emitter.emit("will-prevent-unload", event);
      session.notify("Page.handleJavaScriptDialog", {accept: event.defaultPrevented});
      if (!event.defaultPrevented) resolveClose(false);
    });
    latestSession = session;
    // After `forcefullyCrashRenderer` or a timed-out close, `latestSession` is already undefined,
    // so the late report is ignored.
    session.on("Inspector.targetCrashed", () => {
      if (session === latestSession) onProcessGone();
    });
  }

  /** Runs immediately, also while the page is loading. Never settles if the main frame hangs. */
  const executeJavaScript = (expression: string, userGesture = false) =>
    new Promise<unknown>((resolve, reject) =>
      target.run(session => {
        // A script that throws still gets a successful reply, with `exceptionDetails` set, which
        // becomes a rejection here. `Promise.resolve(1 + 1)` gives 2, because the promise is
        // awaited and its value copied.
        session
          .send("Runtime.evaluate", {expression, userGesture, awaitPromise: true, returnByValue: true})
          .then(({result, exceptionDetails}) => {
            if (!exceptionDetails) return resolve(result.value);
            reject(new Error(exceptionDetails.exception?.description ?? exceptionDetails.text));
          }, reject);
      }),
    );

  // Clears what belonged to the dead renderer before emitting, so a `render-process-gone` listener
  // finds `isCrashed()` true and can call `loadURL` at once to get a new target.
  function onProcessGone(): void {
    latestSession = undefined;
    crashed = true;
    contexts.clear();
    frames.clear();
    navigation.abort();
    emitter.emit("render-process-gone", createEvent(), {reason: goneReason, exitCode: 5});
  }

  function receive(message: PageMessage, contextId: number): void {
    const context = contexts.get(contextId);
    if (!context) return;
    if (message.type === "title") {
      title = message.title;
      emitter.emit("page-title-updated", createEvent(), title, true);
    } else if (message.type === "open") requestWindowOpen(message.url);
    else if (message.type === "preload-error") {
      console.error(`Unable to load preload script: ${preferences.preload}\n${message.text}`);
      emitter.emit("preload-error", createEvent(), preferences.preload, new Error(message.text));
    } else if (message.type === "invoke") {
      const {id: request, channel} = message;
      const args = serializer.read(message.args);
      // The sending frame is looked up before the handler runs, so a later navigation doesn't
      // change it. `serializer.write` runs inside the chain, so a result it throws on becomes an
      // error reply, like a failed handler.
      invoke(invokeEventFrom(frames.get(context.frameId)), channel, Array.isArray(args) ? args : [])
        .then(value => ({type: "result" as const, id: request, value: serializer.write(value)}))
        .catch(error => ({type: "error" as const, id: request, text: String(error)}))
        .then(reply => target.deliver(reply, context.uniqueId));
    }
  }

  function invokeEventFrom(senderFrame: WebFrameMain | null = null): IpcMainInvokeEvent {
    return {...createEvent(), type: "frame", frameId: 0, processId: 0, sender: contents, senderFrame};
  }

  /** Popups are unsupported: the app's handler sees the URL and must deny it. */
  function requestWindowOpen(address: string): void {
    // With no handler set, `response` is undefined and the check below throws, as it does for any
    // action but `deny`.
    const response = openHandler?.({
      url: toAppUrl(address),
      frameName: "",
      features: "",
      disposition: "foreground-tab",
      referrer: {url: mainFrame().url, policy: "strict-origin-when-cross-origin"},
    });
    if (response?.action !== "deny") throw new Error("The stand-in runtime opens no windows for pages.");
  }

  const contents = fakeApi<WebContents>(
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
        if (crashed) {
          // Only a load leaves the crashed state. The next exit is again reported as `crashed`
          // unless `endProcess` gives another reason.
          crashed = false;
          goneReason = "crashed";
          target.replace();
        }
        return navigation.load(address);
      },
      forcefullyCrashRenderer: () => {
        // Reports the exit without waiting for Chromium. The notify must come first, because
        // `onProcessGone` clears `latestSession`.
        latestSession?.notify("Page.crash");
        onProcessGone();
      },
      reload: () => {
        navigation.reload(mainFrame().url).catch(() => {});
      },
      send: (channel, ...args) => target.deliver({type: "event", channel, args: serializer.write(args)}),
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
        // Chromium never gives up on the `beforeunload` listener of a hung page that has a debugger attached.
        const timer = setTimeout(() => {
          latestSession?.notify("Page.crash");
          // Keeps this crash from being reported as `render-process-gone`.
          latestSession = undefined;
          target.discard();
        }, CLOSE_TIMEOUT_MS);
        // Called with true by `onDestroyed` and with false by a refused `beforeunload`. There is
        // one slot, so callers must let one `close()` settle before starting another.
        resolveClose = closed => {
          clearTimeout(timer);
          resolve(closed);
        };
        // A crashed page has no script left to ask, so it is discarded directly.
        if (crashed) target.discard();
        else target.run(session => session.notify("Page.close"));
      }),
    endProcess: async reason => {
      goneReason = reason;
      // Subscribes before crashing the page, so the event can't be missed.
      const ended = once(emitter, "render-process-gone");
      target.run(session => session.notify("Page.crash"));
      await ended;
    },
    allowsNavigation: navigation.allowsNavigation,
    invokeEventFrom: address => {
      // Compares with the URL as the app sees it, after `toAppUrl`. If several frames show it, the
      // one stored first is used.
      const frame = [...frames.values()].find(({url}) => url === address);
      if (!frame) throw new Error(`No frame of the page shows ${address}.`);
      return invokeEventFrom(frame);
    },
    edit: command =>
      target.run(session =>
        session.notify("Input.dispatchKeyEvent", {type: "rawKeyDown", commands: [command]}),
      ),
  };
}
