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

/** The renderer's reply to a prepare request, or the reason there was none. */
export type PrepareOutcome = "guarded" | "cancelled" | "ready" | "gone" | "timeout";

/** A prepare request that is awaiting a reply. */
export interface PendingRequest {
  readonly id: string;
  readonly reason: PrepareReason;
  readonly phase: PreparePhase;
  /** Cancels the timer that runs while the renderer is unresponsive during a guard. */
  hangWatch: (() => void) | undefined;
  settle(outcome: PrepareOutcome): void;
}

/** The main process's state for one window. */
export interface WindowRecord {
  /** Sequential within this process. */
  readonly id: number;
  readonly window: PlatformWindow;
  readonly contents: WindowPage;
  /** The project that this window claims. */
  projectId: string | undefined;
  /** `preparing` while an operation includes the window, `closing` once a close or a quit hid it. */
  state: "live" | "preparing" | "closing";
  /** Focus order: higher is more recent, 0 means never focused. */
  lastFocusedAt: number;
  /** Resolves when the first load has succeeded or failed. */
  loading: Promise<void>;

  /** Counts the documents that the window has shown. */
  document: number;
  /** The current document finished loading. */
  loaded: boolean;
  /** The renderer has subscribed to prepare requests. */
  subscribed: boolean;
  /** The renderer process exited and no document has loaded since. */
  gone: boolean;
  /** A renderer process exists, even if its document never finishes loading. */
  running: boolean;
  unresponsive: boolean;
  /** Unresponsive for so long that no operation waits for it any more. Cleared when it responds again. */
  abandoned: boolean;
  /** We terminated the renderer to reload it, so its exit is not a crash. Cleared by the next load. */
  terminated: boolean;
  /** Time of the last automatic reload after a crash. */
  recoveredAt: number | undefined;

  /** The window released its project while preparing. */
  released: boolean;
  /** Called once, when the window releases its project. */
  readonly releaseWaiters: Set<() => void>;

  /** The operation that includes the window. */
  op: PrepareOperation | undefined;
  pending: PendingRequest | undefined;
  /** The id of the last operation that the renderer refused, by reason. */
  readonly refused: Partial<Record<PrepareReason, string>>;
  /** The renderer agreed to an operation, or may agree once it recovers, and is inert until that proceeds or is cancelled. */
  guarded: {readonly id: string; readonly reason: PrepareReason} | undefined;
  /** The finish phase in progress. */
  finishing: Promise<void> | undefined;
  /** The renderer has finished preparing for this reason and is waiting to be closed or reloaded. */
  prepared: PrepareReason | undefined;
  /** The user-requested close in progress. */
  closing: Promise<void> | undefined;
  hiddenByPrepare: boolean;
  /** Overrides the renderer's `beforeunload` prompt. */
  allowUnload: boolean;
  /** The next close proceeds without consulting the renderer. */
  closeReady: boolean;

  /** The bounds outside full screen and maximised states. */
  bounds: Rectangle | undefined;
  fullScreen: boolean;
  /** Closed by an account change, so not restored on the next start. */
  droppedFromLayout: boolean;

  /** The document's title; `title` is the numbered version shown on the window. */
  baseTitle: string;
  title: string;
  /** The last `WindowsState` sent to the renderer, as JSON. */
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
    running: true,
    unresponsive: false,
    abandoned: false,
    terminated: false,
    recoveredAt: undefined,
    released: false,
    releaseWaiters: new Set(),
    op: undefined,
    pending: undefined,
    refused: {},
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

export const isClosing = (record: WindowRecord) => record.state === "closing" || record.closeReady;

export const holdsClaim = (record: WindowRecord) =>
  record.projectId !== undefined && isAlive(record) && !record.gone && !record.released && !record.closeReady;

/** Whether the renderer can reply to prepare requests. */
export const canReply = (record: WindowRecord) =>
  isAlive(record) && record.loaded && record.subscribed && !record.gone && !record.abandoned;

/** Most recently focused first; windows that were never focused follow in creation order. */
export const inFocusOrder = (records: readonly WindowRecord[]) =>
  records.toSorted((a, b) => b.lastFocusedAt - a.lastFocusedAt || a.id - b.id);

export const leadOf = (records: readonly WindowRecord[]) => {
  const candidates = inFocusOrder(records.filter(record => isAlive(record) && !isClosing(record)));
  return candidates.find(record => !record.gone) ?? candidates[0];
};
