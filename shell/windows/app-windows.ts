import {randomUUID} from "node:crypto";
import type {BridgeEvents, EventChannel} from "#shared/bridge/contract.ts";
import type {WindowsState} from "#shared/bridge/windows.ts";
import type {BrowserWindowConstructorOptions} from "../electron-types.ts";
import {createCreation, type NewWindowOptions} from "./creation.ts";
import {createLayoutRecorder} from "./layout/layout-recorder.ts";
import {type After, LIMITS, after as realAfter, type WindowLimits} from "./limits.ts";
import type {CreatePlatformWindow, DisplayQuery, PlatformWindow, WindowPage} from "./platform-window.ts";
import {createAccountChanges, type ExpiringVault} from "./prepare/account-change.ts";
import {createOperationQueue, isQuitting, type QuitProgress} from "./prepare/operation-queue.ts";
import {createOperations} from "./prepare/operations.ts";
import {createPrepareProtocol} from "./prepare/prepare-protocol.ts";
import {createPrepareRequests} from "./prepare/prepare-requests.ts";
import {createQuit} from "./prepare/quit.ts";
import {createReloads, type ReloadOptions, type UrlFor} from "./prepare/reloads.ts";
import {createProjectClaims} from "./project-claims.ts";
import type {OperationKind, WindowRecord} from "./records.ts";
import {createWindowEvents} from "./window-events.ts";
import {createWindowList} from "./window-list.ts";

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
  /** Brings the window forward that was in front before the asking one. */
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
  expire(contents: WindowPage, token: string, vault: ExpiringVault): Promise<boolean>;

  /** True once every window may close; false when one keeps its edits and everything goes on. */
  quit(): Promise<boolean>;
  /** Lets every window close for an installer that ends the application by itself. */
  commitQuit(): void;
  /**
   * Takes back a quit that could not be completed: the windows show again and, unless `reload` is false, load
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
  /** What windows are being prepared for now. */
  busy(): OperationKind | undefined;
}

export interface AppWindowsOptions {
  readonly createWindow: CreatePlatformWindow;
  readonly screen: DisplayQuery;
  /** The layout file, and the older one that only told the place of a single window. */
  readonly file: string;
  readonly legacyFile?: string;
  readonly windowOptions?: () => BrowserWindowConstructorOptions;
  readonly urlFor: UrlFor;
  /** What the shell adds to each new window, before its page loads. */
  readonly wire?: (window: PlatformWindow, record: WindowRecord) => void;
  /** Stops the desktop work that one window started. */
  readonly stopWindowWork?: (contents: WindowPage) => void;
  readonly onChange?: () => void;
  readonly limits?: Partial<WindowLimits>;
  readonly after?: After;
  readonly now?: () => number;
  readonly randomId?: () => string;
}

export function createAppWindows({
  file,
  legacyFile,
  urlFor,
  onChange,
  windowOptions = () => ({}),
  wire = () => {},
  stopWindowWork = () => {},
  limits: ownLimits,
  after = realAfter,
  now = Date.now,
  randomId = randomUUID,
  ...platform
}: AppWindowsOptions): AppWindows {
  const limits = {...LIMITS, ...ownLimits};
  const quitProgress: QuitProgress = {preparing: undefined, committed: false};
  const common = {...limits, after, now, randomId, urlFor, quit: quitProgress};

  const layout = createLayoutRecorder({...common, file, windows: () => list.all()});
  const list = createWindowList({scheduleLayout: layout.schedule, onChange});
  const queue = createOperationQueue(common);
  const claims = createProjectClaims({...common, list});
  const requests = createPrepareRequests({...common, list, claims});
  const reloads = createReloads({...common, list, claims});
  const protocol = createPrepareProtocol({list, claims, requests, reloads});
  const accounts = createAccountChanges({...common, list, queue, protocol, reloads});
  const operations = createOperations({...common, list, queue, protocol, reloads, accounts});
  const quit = createQuit({...common, list, layout, queue, protocol, reloads, accounts});
  const events = createWindowEvents({
    list,
    claims,
    layout,
    queue,
    operations,
    accounts,
    reloads,
    stopWindowWork,
  });
  const creation = createCreation({
    ...common,
    ...platform,
    windowOptions,
    wire,
    file,
    legacyFile,
    list,
    claims,
    layout,
    reloads,
    events,
  });

  return {
    LIMITS: limits,
    all: list.all,
    bySender: list.bySender,
    lead: list.lead,
    leadOrCreate: creation.leadOrCreate,
    create: creation.create,
    open: creation.open,
    claim: claims.claim,
    restore: creation.restore,
    focusRecent: list.focusRecent,
    windowsState: list.windowsState,
    show: list.show,
    prepareReply: requests.reply,
    unresponsive: requests.unresponsive,
    responsive: requests.responsive,
    prepareReload: operations.prepareReload,
    reloadAll: reloads.reloadAll,
    prepareAccountChange: accounts.prepareAccountChange,
    cancelAccountChange: accounts.cancelAccountChange,
    changeAccount: accounts.changeAccount,
    expire: accounts.expire,
    quit: quit.quit,
    commitQuit: quit.commitQuit,
    abortCommittedQuit: quit.abortCommittedQuit,
    flush: layout.flush,
    participating: accounts.participating,
    accountHeld: accounts.accountHeld,
    broadcast: list.broadcast,
    isQuitting: () => isQuitting(quitProgress),
    busy: () => queue.running()?.kind,
  };
}
