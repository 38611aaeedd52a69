/*
 * Builds the source text that a document runs ahead of its own scripts, and declares the JSON
 * messages that page and shell exchange. `pageScript` pastes together the text of `beforePage`,
 * its options, the copying helpers and the preload. Once inside the page, `beforePage` takes the
 * binding for outgoing messages and leaves a function for incoming ones under the same name. An
 * invocation waits under its id until an answer or a refusal with that id arrives.
 */
import {type Copying, createCopying} from "./copying.ts";

/** How a page's window looks from inside the page. */
export interface WindowLook {
  readonly focused: boolean;
  readonly visible: boolean;
}

/** From a page to the shell. */
export type PageMessage =
  | {readonly type: "invoke"; readonly id: number; readonly channel: string; readonly args: unknown}
  | {readonly type: "title"; readonly title: string}
  | {readonly type: "open"; readonly url: string}
  | {readonly type: "preload-error"; readonly text: string};

/** From the shell to a page. */
export type ShellMessage =
  | {readonly type: "answer"; readonly id: number; readonly value: unknown}
  | {readonly type: "refusal"; readonly id: number; readonly text: string}
  | {readonly type: "event"; readonly channel: string; readonly args: unknown}
  | {readonly type: "look"; readonly look: WindowLook};

/** The hidden name under which a page and the shell reach each other. */
export const CONNECTION = "__desktopRuntime";

/**
 * These travel into the page through `JSON.stringify`, so they can hold only plain JSON data.
 */
interface PageOptions {
  readonly connection: string;
  readonly argv: readonly string[];
  readonly platform: string;
}

type Listener = (event: object, ...args: unknown[]) => void;
/**
 * The order of the parameters must match the function header that `pageScript` writes around the
 * preload's text.
 */
type Preload = (require: (name: string) => object, process: object, module: object, exports: object) => void;

/** What the script below uses of a page. */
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

/** The text to run in every new document of a window, before the page's own scripts. */
export function pageScript(preload: string, options: Omit<PageOptions, "connection">): string {
  // The line break after the preload keeps a trailing `//` comment in it from swallowing the
  // closing brace.
  return `(${beforePage})(globalThis, ${JSON.stringify({...options, connection: CONNECTION})}, (${createCopying})({
  write: bytes => bytes.toBase64(),
  read: text => Uint8Array.fromBase64(text),
}), function (require, process, module, exports) {${preload}
});`;
}

/** Runs inside pages, from its own text, so it names nothing outside itself. */
function beforePage(page: PageGlobal, options: PageOptions, copying: Copying, preload: Preload) {
  const post: (text: string) => void = Reflect.get(page, options.connection);
  // Deleted before the check for the top frame, so nested frames lose the binding too and then get
  // nothing else from here.
  Reflect.deleteProperty(page, options.connection);
  if (page.top !== page) return;

  const tell = (message: PageMessage) => post(JSON.stringify(message));
  const {document} = page;

  const waiting = new Map<number, {resolve(value: unknown): void; reject(error: Error): void}>();
  const listeners = new Map<string, Listener[]>();
  // Ids begin at 1 again in each document, so an answer has to reach the very document that asked.
  let lastId = 0;
  let look: WindowLook = {focused: false, visible: false};

  const ipcRenderer = {
    invoke: (channel: string, ...args: unknown[]) =>
      new Promise((resolve, reject) => {
        // Copied before an id is taken: if a value cannot be copied, the promise rejects with that
        // error, nothing is sent and no entry stays behind.
        const copied = copying.write(args);
        lastId += 1;
        waiting.set(lastId, {
          resolve,
          reject: ({message}) => reject(new Error(`Error invoking remote method '${channel}': ${message}`)),
        });
        tell({type: "invoke", id: lastId, channel, args: copied});
      }),
    on: (channel: string, listener: Listener) => {
      // Makes a new array instead of pushing, so a listener that adds or removes others does not
      // disturb the loop in `receive`.
      listeners.set(channel, [...(listeners.get(channel) ?? []), listener]);
      return ipcRenderer;
    },
    removeListener: (channel: string, listener: Listener) => {
      const kept = [...(listeners.get(channel) ?? [])];
      // One call takes away one registration, the latest, even if the same listener was added
      // twice.
      const index = kept.lastIndexOf(listener);
      if (index >= 0) kept.splice(index, 1);
      listeners.set(channel, kept);
      return ipcRenderer;
    },
  };

  const contextBridge = {
    exposeInMainWorld: (name: string, api: unknown) => {
      // `in` sees inherited names as well, so an API cannot shadow a built-in of the window
      // either.
      if (name in page)
        throw new Error("Cannot bind an API on top of an existing property on the window object");
      Object.defineProperty(page, name, {value: Object.freeze(api), enumerable: true});
    },
  };

  const receive = (text: string) => {
    const message: ShellMessage = JSON.parse(text);
    if (message.type === "look") return show(message.look);
    if (message.type === "event") {
      // Read once, so the listeners of one event share the same argument objects.
      const args = copying.read(message.args);
      for (const listener of listeners.get(message.channel) ?? [])
        try {
          listener({}, ...(Array.isArray(args) ? args : []));
        } catch (error) {
          page.reportError(error);
        }
      return;
    }
    const request = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.type === "answer") request?.resolve(copying.read(message.value));
    else request?.reject(new Error(message.text));
  };
  Object.defineProperty(page, options.connection, {value: receive});

  const show = (next: WindowLook) => {
    const before = look;
    // Replaced before the events go out, so a handler that asks `hasFocus()` or `hidden` gets the
    // new state. From the initial look, focused and visible together give `visibilitychange`, then
    // `focus`.
    look = next;
    if (before.visible !== next.visible)
      document.dispatchEvent(new Event("visibilitychange", {bubbles: true}));
    if (before.focused !== next.focused) page.dispatchEvent(new Event(next.focused ? "focus" : "blur"));
  };
  Object.defineProperties(document, {
    hasFocus: {value: () => look.focused},
    hidden: {get: () => !look.visible},
    visibilityState: {get: () => (look.visible ? "visible" : "hidden")},
  });

  // New windows are the shell's decision, and it never gives the page a hold on one.
  Object.defineProperty(page, "open", {
    value: (address = "about:blank") => {
      // Relative addresses resolve against the document's base. An invalid one throws here, before
      // anything is told.
      tell({type: "open", url: new URL(address, document.baseURI).href});
      return null;
    },
  });

  // Undefined until a title has been told: an empty title at the start is not news, but a change
  // from "A" to "" is.
  let title: string | undefined;
  let watched: object | null = null;
  const titles = new page.MutationObserver(() => {
    // The head does not exist yet when this script runs. Once it does, the observer leaves the
    // whole document and watches only the head.
    if (document.head && watched !== document.head) {
      watched = document.head;
      titles.disconnect();
      titles.observe(watched, {childList: true, subtree: true, characterData: true});
    }
    if (title === document.title || (title === undefined && !document.title)) return;
    title = document.title;
    tell({type: "title", title});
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
    // Told before rethrowing, so the shell hears of the failure and the page still reports it as
    // its own.
    tell({type: "preload-error", text: error instanceof Error ? `${error.stack}` : String(error)});
    throw error;
  }
}
