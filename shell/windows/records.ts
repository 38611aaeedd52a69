import type {PreparePhase, PrepareReason} from "#shared/bridge/windows.ts";
import type {Rectangle} from "../electron-types.ts";
import type {PlatformWindow, WindowPage} from "./platform-window.ts";

export type OperationKind = PrepareReason | "expire";

/** A change that closes, reloads or re-binds windows. */
export interface PrepareOperation<Kind extends OperationKind = OperationKind> {
  readonly id: string;
  readonly kind: Kind;
  readonly participants: Set<WindowRecord>;
}

/** How a request to a page ended: by its reply, or because the page can no longer answer. */
export type PrepareOutcome = "guarded" | "cancelled" | "ready" | "gone" | "timeout";

/** What a page was asked and has not answered yet. */
export interface PendingRequest {
  readonly id: string;
  readonly reason: PrepareReason;
  readonly phase: PreparePhase;
  /** Runs while the page hangs over its unsaved-edits question; calling it ends the watch. */
  hangWatch: (() => void) | undefined;
  settle(outcome: PrepareOutcome): void;
}

/** All that the shell knows of one of its windows. */
export interface WindowRecord {
  /** Counts up with every window of this process. */
  readonly id: number;
  readonly window: PlatformWindow;
  readonly contents: WindowPage;
  /** The project that this window claims. */
  projectId: string | undefined;
  /** `preparing` while an operation includes the window, `closing` once a close or a quit hid it. */
  state: "live" | "preparing" | "closing";
  /** Place in the order of focus: higher is more recent, 0 was never in front. */
  lastFocusedAt: number;
  /** Settles when the first load ended, well or not. */
  loading: Promise<void>;

  /** Counts the documents that the window has shown. */
  document: number;
  /** The current document finished loading. */
  loaded: boolean;
  /** The page said that it answers prepare requests. */
  subscribed: boolean;
  /** The page's process ended and no document has loaded since. */
  gone: boolean;
  /** The page stopped answering the system. */
  unresponsive: boolean;
  /** When the window was last reloaded by itself after a crash. */
  recoveredAt: number | undefined;

  /** The window let go of its project while it was winding down. */
  released: boolean;
  /** Called once, when the window lets go of its project. */
  readonly releaseWaiters: Set<() => void>;

  /** The operation that includes the window. */
  op: PrepareOperation | undefined;
  pending: PendingRequest | undefined;
  /** The page agreed to an operation and holds still until it goes on or is called off. */
  guarded: {readonly id: string; readonly reason: PrepareReason} | undefined;
  /** The page is winding down. */
  finishing: Promise<void> | undefined;
  /** The page has wound down for this reason and waits to be closed or reloaded. */
  prepared: PrepareReason | undefined;
  /** The close that the user asked for. */
  closing: Promise<void> | undefined;
  hiddenByPrepare: boolean;
  /** The page's own question before it is left is overridden. */
  allowUnload: boolean;
  /** The next close passes without asking the page. */
  closeReady: boolean;

  /** The bounds outside full screen and maximised states. */
  bounds: Rectangle | undefined;
  fullScreen: boolean;
  /** Closed by an account change, so never opened again by a later start. */
  droppedFromLayout: boolean;

  /** The title that the page set, and the one that the window got from it. */
  baseTitle: string;
  title: string;
  /** The state of the other windows that the page was told last, as text. */
  pushed: string;
}

export function createRecord(
  id: number,
  window: PlatformWindow,
  start: Pick<WindowRecord, "lastFocusedAt" | "bounds" | "fullScreen">,
): WindowRecord {
  return {
    id,
    window,
    contents: window.webContents,
    ...start,
    projectId: undefined,
    state: "live",
    loading: Promise.resolve(),
    document: 0,
    loaded: false,
    subscribed: false,
    gone: false,
    unresponsive: false,
    recoveredAt: undefined,
    released: false,
    releaseWaiters: new Set(),
    op: undefined,
    pending: undefined,
    guarded: undefined,
    finishing: undefined,
    prepared: undefined,
    closing: undefined,
    hiddenByPrepare: false,
    allowUnload: false,
    closeReady: false,
    droppedFromLayout: false,
    baseTitle: "",
    title: "",
    pushed: "",
  };
}

export const isAlive = (record: WindowRecord) => !record.window.isDestroyed();

export const isGoingAway = (record: WindowRecord) => record.state === "closing" || record.closeReady;

/** The window holds its project against the others. */
export const holdsClaim = (record: WindowRecord) =>
  record.projectId !== undefined && isAlive(record) && !record.gone && !record.released && !record.closeReady;

/** The page can answer prepare requests. */
export const canAnswer = (record: WindowRecord) =>
  isAlive(record) && record.loaded && record.subscribed && !record.gone;

/** The most recently focused first, windows that never were in the order of their creation. */
export const inFocusOrder = (records: readonly WindowRecord[]) =>
  records.toSorted((a, b) => b.lastFocusedAt - a.lastFocusedAt || a.id - b.id);

export const leadOf = (records: readonly WindowRecord[]) => {
  const candidates = inFocusOrder(records.filter(record => isAlive(record) && !isGoingAway(record)));
  return candidates.find(record => !record.gone) ?? candidates[0];
};
