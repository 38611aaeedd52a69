/*
 * Builds the script that gives a page its Electron renderer API, and defines the messages that
 * page and main process exchange. `pageScript` joins the source text of `installRendererApi` and
 * `createSerializer` with the preload code into one expression. In the page, outgoing messages
 * leave as JSON through a binding taken off the global, and incoming ones reach a receiver put
 * back under the same name. Invocations wait by id for their reply, while focus and visibility
 * mirror the last reported presence. The preload runs last, once all of this is in place.
 */
import {createSerializer, type Serializer} from "./serializer.ts";

/** The window's focus and visibility, as the page sees them. */
export interface WindowPresence {
  readonly focused: boolean;
  readonly visible: boolean;
}

/** Renderer to main process. */
export type PageMessage =
  | {readonly type: "invoke"; readonly id: number; readonly channel: string; readonly args: unknown}
  | {readonly type: "title"; readonly title: string}
  | {readonly type: "open"; readonly url: string}
  | {readonly type: "preload-error"; readonly text: string};

/** Main process to renderer. */
export type ShellMessage =
  | {readonly type: "result"; readonly id: number; readonly value: unknown}
  | {readonly type: "error"; readonly id: number; readonly text: string}
  | {readonly type: "event"; readonly channel: string; readonly args: unknown}
  | {readonly type: "presence"; readonly presence: WindowPresence};

/** The name of the hidden global that carries messages in both directions. */
export const BINDING_NAME = "__desktopRuntime";

interface PageOptions {
  readonly connection: string;
  readonly argv: readonly string[];
  readonly platform: string;
}

type Listener = (event: object, ...args: unknown[]) => void;
/**
 * The parameter order must match the function that `pageScript` wraps around the preload text.
 */
type Preload = (require: (name: string) => object, process: object, module: object, exports: object) => void;

/** The DOM subset used below; this project compiles without DOM types. */
interface PageGlobal {
  readonly top: unknown;
  readonly document: {
    readonly head: object | null;
    readonly title: string;
    readonly baseURI: string;
    dispatchEvent(event: object): void;
  };
  readonly MutationObserver: new (
    callback: () => void,
  ) => {
    observe(node: object, options: object): void;
    disconnect(): void;
  };
  reportError(error: unknown): void;
  dispatchEvent(event: object): void;
}

/** Returns the script to run in every new document before the page's own scripts. */
export function pageScript(preload: string, options: Omit<PageOptions, "connection">): string {
  // The preload text becomes a function body, so `require` and `module` are ordinary parameters.
  // The line break after it keeps a trailing line comment from swallowing the closing brace.
  return `(${installRendererApi})(globalThis, ${JSON.stringify({...options, connection: BINDING_NAME})}, (${createSerializer})({
  write: bytes => bytes.toBase64(),
  read: text => Uint8Array.fromBase64(text),
}), function (require, process, module, exports) {${preload}
});`;
}

/** Stringified and run inside pages, so it must not reference anything outside itself. */
function installRendererApi(
  page: PageGlobal,
  options: PageOptions,
  serializer: Serializer,
  preload: Preload,
) {
  const post: (text: string) => void = Reflect.get(page, options.connection);
  Reflect.deleteProperty(page, options.connection);
  // Frames inside the page lose the binding too, but get no API and no receiver.
  if (page.top !== page) return;

  const sendToMain = (message: PageMessage) => post(JSON.stringify(message));
  const {document} = page;

  const pending = new Map<number, {resolve(value: unknown): void; reject(error: Error): void}>();
  const listeners = new Map<string, Listener[]>();
  let lastId = 0;
  let presence: WindowPresence = {focused: false, visible: false};

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        // Copying comes first: an argument that cannot be cloned rejects the promise before an id
        // is used or an entry is left in `pending`.
        const copied = serializer.write(args);
        lastId += 1;
        pending.set(lastId, {
          resolve,
          reject: ({message}) => reject(new Error(`Error invoking remote method '${channel}': ${message}`)),
        });
        sendToMain({type: "invoke", id: lastId, channel, args: copied});
      }),
    on: (channel: string, listener: Listener) => {
      // Each change stores a new array, so a listener that adds or removes others does not disturb
      // the delivery that `receive` is looping over.
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener: (channel: string, listener: Listener) => {
      const kept = [...(listeners.get(channel) ?? [])];
      const index = kept.lastIndexOf(listener);
      // A listener registered twice loses only its latest registration. Without the check, an
      // index of -1 would remove the last listener instead.
      if (index >= 0) kept.splice(index, 1);
      listeners.set(channel, kept);
      return ipcRenderer;
    },
  };

  const contextBridge = {
    exposeInMainWorld: (name: string, api: unknown) => {
      // `in` also finds inherited names, so an API called `toString` is refused as well.
      if (name in page)
        throw new Error("Cannot bind an API on top of an existing property on the window object");
      Object.defineProperty(page, name, {value: Object.freeze(api), enumerable: true});
    },
  };

  const receive = (text: string) => {
    const message: ShellMessage = JSON.parse(text);
    if (message.type === "presence") return applyPresence(message.presence);
    if (message.type === "event") {
      const args = serializer.read(message.args);
      // An error in one listener is reported to the page, and the remaining listeners still run.
      for (const listener of listeners.get(message.channel) ?? [])
        try {
          listener({}, ...(Array.isArray(args) ? args : []));
        } catch (error) {
          page.reportError(error);
        }
      return;
    }
    const request = pending.get(message.id);
    pending.delete(message.id);
    if (message.type === "result") request?.resolve(serializer.read(message.value));
    else request?.reject(new Error(message.text));
  };
  // Because the binding was deleted above, this is a fresh property with default attributes: page
  // scripts can neither reassign, delete nor enumerate it.
  Object.defineProperty(page, options.connection, {value: receive});

  const applyPresence = (next: WindowPresence) => {
    const before = presence;
    // Stored before the events fire, so that handlers reading `document.hidden` or `hasFocus()`
    // see the new state. An unchanged presence fires nothing.
    presence = next;
    if (before.visible !== next.visible)
      document.dispatchEvent(new Event("visibilitychange", {bubbles: true}));
    if (before.focused !== next.focused) page.dispatchEvent(new Event(next.focused ? "focus" : "blur"));
  };
  Object.defineProperties(document, {
    hasFocus: {value: () => presence.focused},
    hidden: {get: () => !presence.visible},
    visibilityState: {get: () => (presence.visible ? "visible" : "hidden")},
  });

  // The main process decides what opens, and the page never gets a handle to the new window.
  Object.defineProperty(page, "open", {
    value: (address = "about:blank") => {
      sendToMain({type: "open", url: new URL(address, document.baseURI).href});
      return null;
    },
  });

  let title: string | undefined;
  let watched: object | null = null;
  const titles = new page.MutationObserver(() => {
    // Until a head exists, the whole document is watched; then only the head, including text edits
    // in it. The title check below still runs in the same callback, so a title that arrived with
    // the head is not missed.
    if (document.head && watched !== document.head) {
      watched = document.head;
      titles.disconnect();
      titles.observe(watched, {childList: true, subtree: true, characterData: true});
    }
    // An empty title is not reported at first, but clearing a title that was reported is.
    if (title === document.title || (title === undefined && !document.title)) return;
    title = document.title;
    sendToMain({type: "title", title});
  });
  titles.observe(document, {childList: true, subtree: true});

  try {
    const module = {exports: {}};
    preload(
      name => {
        if (name !== "electron") throw new Error(`module not found: ${name}`);
        return {contextBridge, ipcRenderer};
      },
      {argv: options.argv, platform: options.platform},
      module,
      module.exports,
    );
  } catch (error) {
    // Reported before rethrowing, so the main process learns of the failure and the page still
    // sees the error.
    sendToMain({type: "preload-error", text: error instanceof Error ? `${error.stack}` : String(error)});
    throw error;
  }
}
