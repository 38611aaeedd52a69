import type {BridgeEvents, EventChannel} from "../../shared/bridge/contract.ts";
import type {WindowsState} from "../../shared/bridge/windows.ts";
import type {Rectangle} from "../app/desktop-runtime.ts";
import type {WindowPage} from "./platform-window.ts";
import type {OperationKind, WindowRecord} from "./records.ts";

export interface WindowLimits {
  /** The longest wait for one page to wind down. */
  readonly prepareMs: number;
  /** Quiet time before the layout is written. */
  readonly persistMs: number;
  /** The longest wait for a closing window to let go of its project. */
  readonly releaseMs: number;
  /** The longest time that windows wait for an account change they were prepared for. */
  readonly accountHoldMs: number;
  /** How long a page may hang before its unsaved-edits question counts as answered. */
  readonly unresponsiveMs: number;
  /** A window that crashes again this soon after its reload stays as it is. */
  readonly recoverMs: number;
}

export interface NewWindowOptions {
  readonly projectId?: string | undefined;
  readonly bounds?: Rectangle | undefined;
  readonly fullScreen?: boolean;
  readonly maximized?: boolean;
  /** Opens behind the others. */
  readonly background?: boolean;
  /** The only window of a start: without a project, its page opens the account's last one. */
  readonly first?: boolean;
}

export interface ReloadOptions {
  /** Overrides the pages' own question before they are left. True unless given. */
  readonly allowUnload?: boolean;
  /** Every window unless given. */
  readonly only?: Iterable<WindowRecord>;
  /** Also while a quit is being prepared. */
  readonly force?: boolean;
}

/**
 * The application's windows: which exist, which leads, which project each shows, and every change that closes,
 * reloads or re-binds them. Operations that act for a window take the page that asked.
 */
export interface AppWindows {
  readonly LIMITS: WindowLimits;
  all(): readonly WindowRecord[];
  bySender(contents: WindowPage): WindowRecord | undefined;
  /** The window that the user had in front last. */
  lead(): WindowRecord | undefined;
  leadOrCreate(): WindowRecord;
  create(options?: NewWindowOptions): WindowRecord;
  /** Brings the window with the project forward, or opens one. */
  open(projectId: unknown, fromContents?: WindowPage): Promise<"shown" | "opened">;
  /** Takes a project for the asking window; null lets go of it. */
  claim(contents: WindowPage, projectId: unknown): Promise<{readonly ok: boolean}>;
  /** Opens the windows that the last layout names, or one, and waits for their first loads. */
  restore(): Promise<readonly WindowRecord[]>;
  focusRecent(contents: WindowPage): boolean;
  windowsState(contents: WindowPage): WindowsState;
  show(record: WindowRecord): void;

  prepareReply(contents: WindowPage, id: unknown, phase: unknown): void;
  unresponsive(contents: WindowPage): void;
  responsive(contents: WindowPage): void;

  /**
   * Runs an action once every page has wound down, then reloads the windows: always, or only when the action
   * failed or answered nothing. Answers false during a quit.
   */
  prepareReload<Value>(
    action: () => Value | Promise<Value>,
    options?: {readonly reload?: "always" | "on-failure"},
  ): Promise<Value | false>;
  reloadAll(options?: ReloadOptions): void;

  /** Winds the other windows down and holds them for an account change; false during a quit. */
  prepareAccountChange(contents: WindowPage): Promise<{readonly ok: boolean} | false>;
  cancelAccountChange(contents: WindowPage): boolean;
  /** Runs an account change once the other windows are prepared, then closes them. */
  changeAccount<Value>(
    contents: WindowPage | undefined,
    commit: () => Value | Promise<Value>,
  ): Promise<Value>;
  /** Clears an expired token, if it is still the current one, and closes the other windows. */
  expire(
    contents: WindowPage,
    token: string,
    vault: {current(): string | null | undefined; clear(): Promise<unknown>},
  ): Promise<boolean>;

  /** True once every window is ready to close; false when one keeps its edits and nothing changed. */
  quit(): Promise<boolean>;
  /** Lets every window close for an installer that ends the application by itself. */
  commitQuit(): void;
  /**
   * Takes a quit back that could not be completed: the windows show again and, unless `reload` is false, load
   * their projects anew. False when there is none to take back. The caller restores when no window is left.
   */
  abortCommittedQuit(options?: {readonly reload?: boolean}): boolean;
  /** Writes the layout now. */
  flush(): void;

  /** The window waits for an account change or takes part in one. */
  participating(record: WindowRecord): boolean;
  accountHeld(): boolean;
  broadcast<Channel extends EventChannel>(channel: Channel, payload: BridgeEvents[Channel]): void;
  isQuitting(): boolean;
  /** What the windows are being prepared for now. */
  busy(): OperationKind | undefined;
}
