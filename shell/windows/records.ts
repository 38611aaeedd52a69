import type {PreparePhase, PrepareReason, PrepareReplyPhase} from "../../shared/bridge/windows.ts";
import type {Rectangle} from "../app/desktop-runtime.ts";
import type {PlatformWindow, WindowPage} from "./platform-window.ts";

export type OperationKind = PrepareReason | "expire";

/** A change that closes, reloads or re-binds windows. */
export interface PrepareOperation {
  readonly id: string;
  readonly kind: OperationKind;
  readonly participants: Set<WindowRecord>;
}

/** How a request to a page ended: by its reply, or because the page can no longer answer. */
export type PrepareOutcome = PrepareReplyPhase | "gone" | "timeout";

/** What a page was asked and has not answered yet. */
export interface PendingRequest {
  readonly id: string;
  readonly phase: PreparePhase;
  readonly accepts: readonly PrepareReplyPhase[];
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
  /** Whoever waits for the window to let go of its project. */
  readonly releaseWaiters: Set<() => void>;

  /** The operation that includes the window now. */
  operation: PrepareOperation | undefined;
  pending: PendingRequest | undefined;
  /** The page agreed to an operation and holds still until that operation goes on or is called off. */
  guarded: {readonly id: string; readonly reason: PrepareReason} | undefined;
  finishing: Promise<void> | undefined;
  /** The page has wound down for this reason, and waits to be closed or reloaded. */
  prepared: PrepareReason | undefined;
  /** The close that the user asked for. */
  closing: Promise<void> | undefined;
  hiddenByPrepare: boolean;
  /** The page's own question before it is left is overridden. */
  allowUnload: boolean;
  /** The next close passes without asking the page. */
  closeReady: boolean;
  removed: boolean;

  /** The bounds outside full screen and maximised states. */
  bounds: Rectangle | undefined;
  fullScreen: boolean;
  /** Closed by an account change, so never opened again by a later start. */
  droppedFromLayout: boolean;

  /** The title that the page set, and the one that the window got from it. */
  baseTitle: string;
  title: string;
  /** The last state of the other windows that the page was told, as text. */
  pushed: string;
  /** Settles when the first load ended, well or not. */
  loading: Promise<void>;
}
