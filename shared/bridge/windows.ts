/** What a project may be called in window addresses, window claims and the service's paths. */
export const PROJECT_ID = /^[A-Za-z0-9_-]{1,128}$/;

export const OTHER_WINDOW_EDITS = "Finish or discard your unsaved edits in the other window first.";

/** One window's hold on a project. A project is open in one window at most. */
export interface WindowClaim {
  readonly projectId: string;
  /** The holding window is shown and not minimised. */
  readonly visible: boolean;
}

/** What a window knows of the others. */
export interface WindowsState {
  readonly count: number;
  readonly claims: readonly WindowClaim[];
}

export const REASONS = ["close", "quit", "reload", "account"] as const;
export type PrepareReason = (typeof REASONS)[number];

/** `guard`: may you leave? `finish`: settle your work. `cancelled`: the others refused, go on. */
export const PHASES = ["guard", "finish", "cancelled"] as const;
export type PreparePhase = (typeof PHASES)[number];

export const REPLY_PHASES = ["subscribed", "attention", "guarded", "cancelled", "released", "ready"] as const;
export type PrepareReplyPhase = (typeof REPLY_PHASES)[number];

export interface PrepareRequest {
  readonly id: string;
  readonly reason: PrepareReason;
  readonly phase: PreparePhase;
}

/** The account window that a page belongs to: each runs in a process and signs in for itself. */
export interface AccountWindowState {
  readonly windowId: string;
  readonly isPrimaryWindow: boolean;
  readonly developmentMode: boolean;
  readonly canUseTestAccounts: boolean;
}

export interface NewAccountWindow {
  readonly windowId: string;
}

export interface TestAccountSignIn {
  readonly openedWindow: boolean;
}
