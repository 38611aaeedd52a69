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
import {toPage, toShell} from "./addresses.ts";
import {copying} from "./copying.ts";
import type {Browser, DevtoolsSession, Protocol} from "./devtools.ts";
import type {Invoke} from "./ipc.ts";
import {CONNECTION, type PageMessage, pageScript, type ShellMessage, type WindowLook} from "./page-script.ts";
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

const ERROR_CODES: Record<string, number> = {
  ERR_ABORTED: -3,
  ERR_UNEXPECTED: -9,
  ERR_CONNECTION_REFUSED: -102,
  ERR_NAME_NOT_RESOLVED: -105,
  ERR_INTERNET_DISCONNECTED: -106,
};

export type GoneReason = RenderProcessGoneDetails["reason"];

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** A window's page: the object that the shell holds, and what the window, the browser and a test ask of it. */
export interface Page {
  readonly contents: WebContents;
  /** Names the page to every client of the browser; another one follows when the page's process ended. */
  targetId(): Promise<string>;
  setLook(look: WindowLook): void;
  setSize(size: Size): void;
  /** Asks the page to go, and answers whether it went: it may ask the user to stay. */
  close(): Promise<boolean>;
  /** Takes the page away without asking it. */
  discard(): void;
  endProcess(reason: GoneReason): Promise<void>;
  /** Whether this is the frame that fills the page's window. */
  isMainFrame(frameId: string): boolean;
  /** Whether the page's window may show another document. */
  admits(address: string): boolean;
  frames(): readonly WebFrameMain[];
}

export interface PageOptions {
  readonly id: number;
  readonly browser: Browser;
  readonly preferences: WebPreferences;
  readonly size: Size;
  readonly invoke: Invoke;
  readonly onGone: () => void;
}

interface Load {
  readonly address: string;
  resolve(): void;
  reject(error: Error): void;
}

/** What a page's hidden end of the connection is told. Where it is missing, nobody listens. */
const deliver = (message: ShellMessage) =>
  `globalThis.${CONNECTION}?.(${JSON.stringify(JSON.stringify(message))})`;

const withoutFragment = (address: string) => address.replace(/#.*$/s, "");

const frameAt = (url: string) => playing<WebFrameMain>("WebFrameMain", {url});
const NO_FRAME = frameAt("");

export function createPage({id, browser, preferences, size: firstSize, invoke, onGone}: PageOptions): Page {
  const emitter = emitterOf("webContents", EVENTS);
  const frames = new Map<string, WebFrameMain>();
  const contexts = new Map<number, {readonly frameId: string; readonly uniqueId: string}>();
  let size = firstSize;
  let look: WindowLook = {focused: false, visible: false};
  let lookScript: string | undefined;
  let openHandler: ((details: HandlerDetails) => WindowOpenHandlerResponse) | undefined;
  let crashed = false;
  let destroyed = false;
  let title = "";
  let mainFrameId = "";
  let documentId = "";
  let load: Load | undefined;
  /** The address that the shell itself is loading: the page did not ask to leave for it. */
  let ownNavigation: string | undefined;
  let goneReason: GoneReason = "crashed";
  let closeAnswer: ((closed: boolean) => void) | undefined;

  let target = openTarget();
  // Whoever waits for the target learns of its failure; by itself it is no failure of the program.
  target.catch(() => {});

  async function openTarget(): Promise<{readonly targetId: string; readonly session: DevtoolsSession}> {
    const {targetId} = await browser.send("Target.createTarget", {url: "about:blank", newWindow: true});
    const session = await browser.attach(targetId);
    mainFrameId = targetId;
    listen(session);
    session.tell("Page.enable");
    session.tell("Page.setLifecycleEventsEnabled", {enabled: true});
    session.tell("Runtime.enable");
    session.tell("Runtime.addBinding", {name: CONNECTION});
    session.tell("Page.addScriptToEvaluateOnNewDocument", {source: script()});
    showLook(session);
    showSize(session);
    return {targetId, session};
  }

  /** Runs with the page's session, in the order of the calls. */
  function withSession(action: (session: DevtoolsSession) => void): void {
    target.then(({session}) => action(session)).catch(() => {});
  }

  function script(): string {
    return pageScript(preferences.preload ? readFileSync(preferences.preload, "utf8") : "", {
      argv: [process.execPath, ...(preferences.additionalArguments ?? [])],
      platform: process.platform,
      look: {focused: false, visible: false},
    });
  }

  function showLook(session: DevtoolsSession): void {
    const source = deliver({type: "look", look});
    session
      .send("Page.addScriptToEvaluateOnNewDocument", {source, runImmediately: true})
      .then(({identifier}) => {
        if (lookScript) session.tell("Page.removeScriptToEvaluateOnNewDocument", {identifier: lookScript});
        lookScript = identifier;
      })
      .catch(() => {});
  }

  function showSize(session: DevtoolsSession): void {
    session.tell("Emulation.setDeviceMetricsOverride", {...size, deviceScaleFactor: 0, mobile: false});
  }

  function listen(session: DevtoolsSession): void {
    session.on("Runtime.executionContextCreated", ({context}) => {
      const {frameId} = context.auxData ?? {};
      if (typeof frameId === "string") contexts.set(context.id, {frameId, uniqueId: context.uniqueId});
    });
    session.on("Runtime.executionContextsCleared", () => contexts.clear());
    session.on("Runtime.bindingCalled", ({name, payload, executionContextId}) => {
      if (name === CONNECTION) receive(session, JSON.parse(payload), executionContextId);
    });

    session.on("Page.frameDetached", ({frameId}) => frames.delete(frameId));
    session.on("Page.frameStartedNavigating", ({frameId, url, navigationType}) => {
      if (frameId !== mainFrameId || /samedocument/i.test(navigationType)) return;
      startNavigation(toShell(url), false);
    });
    session.on("Page.frameNavigated", ({frame}) => {
      if (frame.id === mainFrameId) frames.clear();
      frames.set(frame.id, frameAt(toShell(frame.url)));
      if (frame.id !== mainFrameId) return;
      title = "";
      documentId = frame.unreachableUrl ? "" : frame.loaderId;
      if (documentId) emitter.emit("did-navigate", preventable(), toShell(frame.url), 200, "OK");
    });
    session.on("Page.navigatedWithinDocument", ({frameId, url}) => {
      const address = toShell(url);
      const frame = frames.get(frameId);
      if (frame) Object.assign(frame, {url: address});
      if (frameId !== mainFrameId) return;
      startNavigation(address, true);
      emitter.emit("did-navigate-in-page", preventable(), address, true);
    });
    session.on("Page.windowOpen", ({url}) => askToOpen(url));
    session.on("Page.lifecycleEvent", ({frameId, loaderId, name}) => {
      if (name !== "load" || frameId !== mainFrameId || loaderId !== documentId) return;
      emitter.emit("did-finish-load", preventable());
      load?.resolve();
      load = undefined;
    });

    session.on("Page.javascriptDialogOpening", ({type}) => {
      if (type !== "beforeunload") return;
      const leave = preventable();
      emitter.emit("will-prevent-unload", leave);
      session.tell("Page.handleJavaScriptDialog", {accept: leave.defaultPrevented});
      if (!leave.defaultPrevented) answerClose(false);
    });
    session.on("Inspector.targetCrashed", () => {
      crashed = true;
      contexts.clear();
      frames.clear();
      failLoad("ERR_ABORTED");
      emitter.emit("render-process-gone", preventable(), {reason: goneReason, exitCode: 5});
    });
  }

  browser.on("Target.targetDestroyed", ({targetId}) => {
    target.then(
      current => {
        if (current.targetId === targetId) gone();
      },
      () => {},
    );
  });

  function gone(): void {
    if (destroyed) return;
    failLoad("ERR_ABORTED");
    destroyed = true;
    emitter.emit("destroyed");
    answerClose(true);
    onGone();
  }

  function answerClose(closed: boolean): void {
    closeAnswer?.(closed);
    closeAnswer = undefined;
  }

  function startNavigation(url: string, isSameDocument: boolean): void {
    const details = preventable({url, isSameDocument, isMainFrame: true});
    emitter.emit("did-start-navigation", details, url, isSameDocument, true, 0, 0);
  }

  function failLoad(description: string): void {
    if (!load) return;
    const {address, reject} = load;
    load = undefined;
    const code = ERROR_CODES[description] ?? -2;
    emitter.emit("did-fail-load", preventable(), code, description, toShell(address), true, 0, 0);
    reject(
      Object.assign(new Error(`${description} (${code}) loading '${toShell(address)}'`), {
        errno: code,
        code: description,
        url: toShell(address),
      }),
    );
  }

  function receive(session: DevtoolsSession, message: PageMessage, contextId: number): void {
    const context = contexts.get(contextId);
    if (message.type === "title") {
      title = message.title;
      emitter.emit("page-title-updated", preventable(), title, true);
    } else if (message.type === "open") askToOpen(message.url);
    else if (message.type === "preload-error") {
      console.error(`Unable to load preload script: ${preferences.preload}\n${message.text}`);
      emitter.emit("preload-error", preventable(), preferences.preload, new Error(message.text));
    } else if (message.type === "invoke" && context) {
      const answer = (reply: ShellMessage) =>
        session.tell("Runtime.evaluate", {expression: deliver(reply), uniqueContextId: context.uniqueId});
      const event = requestFrom(frames.get(context.frameId) ?? null);
      const args = copying.read(message.args);
      invoke(event, message.channel, Array.isArray(args) ? args : [])
        .then(value => answer({type: "answer", id: message.id, value: copying.write(value)}))
        .catch(error => answer({type: "refusal", id: message.id, text: `${error}`}));
    }
  }

  function navigate(
    address: string,
    start: (session: DevtoolsSession) => Promise<Partial<Protocol.Page.navigateReturnValue>>,
  ) {
    return new Promise<void>((resolve, reject) => {
      failLoad("ERR_ABORTED");
      const current: Load = {address, resolve, reject};
      load = current;
      if (crashed) revive();
      withSession(session => {
        if (/^https?:/i.test(address)) ownNavigation = withoutFragment(address);
        start(session).then(
          ({errorText}) => {
            if (load === current && errorText) failLoad(errorText.replace(/^net::/, ""));
          },
          () => {
            if (load === current) failLoad("ERR_FAILED");
          },
        );
      });
    });
  }

  /** A page whose process ended never comes back to its other clients; a fresh one takes its place. */
  function revive(): void {
    crashed = false;
    goneReason = "crashed";
    lookScript = undefined;
    const ended = target;
    target = openTarget();
    target
      .then(() => ended)
      .then(({targetId}) => browser.tell("Target.closeTarget", {targetId}))
      .catch(() => {});
  }

  /** No page gets a window of its own: the shell may only take note of the address. */
  function askToOpen(address: string): void {
    const answer = openHandler?.({
      url: toShell(address),
      frameName: "",
      features: "",
      disposition: "foreground-tab",
      referrer: {url: contents.getURL(), policy: "strict-origin-when-cross-origin"},
    });
    if (answer?.action !== "deny") throw new Error("The stand-in runtime opens no windows for pages.");
  }

  function requestFrom(senderFrame: WebFrameMain | null): IpcMainInvokeEvent {
    return {...preventable(), type: "frame", frameId: 0, processId: 0, sender: contents, senderFrame};
  }

  const contents = playing<WebContents>(
    "webContents",
    {
      id,
      get mainFrame() {
        return frames.get(mainFrameId) ?? NO_FRAME;
      },
      isDestroyed: () => destroyed,
      isCrashed: () => crashed,
      getURL: () => frames.get(mainFrameId)?.url ?? "",
      getTitle: () => title,
      loadURL: address => {
        const target = toPage(address);
        return navigate(target, session => session.send("Page.navigate", {url: target}));
      },
      reload: () => {
        const address = frames.get(mainFrameId)?.url;
        if (address)
          navigate(toPage(address), session => session.send("Page.reload").then(() => ({}))).catch(() => {});
      },
      send: (channel, ...args) => {
        const event = deliver({type: "event", channel, args: copying.write(args)});
        withSession(session => session.tell("Runtime.evaluate", {expression: event}));
      },
      executeJavaScript: async (expression, userGesture = false) => {
        const {session} = await target;
        const {result, exceptionDetails} = await session.send("Runtime.evaluate", {
          expression,
          userGesture,
          awaitPromise: true,
          returnByValue: true,
        });
        if (exceptionDetails)
          throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
        return result.value;
      },
      setWindowOpenHandler: handler => {
        openHandler = handler;
      },
    },
    {emitter, isDestroyed: () => destroyed},
  );

  const page: Page = {
    contents,
    targetId: async () => (await target).targetId,
    setLook: next => {
      look = next;
      withSession(showLook);
    },
    setSize: next => {
      size = next;
      withSession(showSize);
    },
    close: () =>
      new Promise(resolve => {
        closeAnswer = resolve;
        if (crashed) page.discard();
        else withSession(session => session.tell("Page.close"));
      }),
    discard: () => {
      target.then(({targetId}) => browser.tell("Target.closeTarget", {targetId})).catch(() => {});
    },
    endProcess: async reason => {
      const {session} = await target;
      const ended = once(emitter, "render-process-gone");
      goneReason = reason;
      session.tell("Page.crash");
      await ended;
    },
    isMainFrame: frameId => frameId === mainFrameId,
    admits: address => {
      if (ownNavigation === withoutFragment(address)) {
        ownNavigation = undefined;
        return true;
      }
      const url = toShell(address);
      const leave = preventable({url, isSameDocument: false, isMainFrame: true});
      emitter.emit("will-navigate", leave, url, false, true, 0, 0);
      return !leave.defaultPrevented;
    },
    frames: () => [...frames.values()],
  };
  return page;
}
