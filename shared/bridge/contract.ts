import type {
  InvitationShareChannel,
  MagicLinkExchangeResult,
  MagicLinkMetadata,
  TokenPersistence,
} from "./account.ts";
import type {
  ClipboardFile,
  DemoPlayerCommand,
  DictationRequest,
  DictationStatus,
  DictationView,
  LocalFileScope,
  LocalFileSharingState,
} from "./device.ts";
import type {
  DiscoveredProject,
  DiscoveryResult,
  GitSnapshotExport,
  GitSnapshotPreview,
  ProjectPreview,
  ProjectSelection,
} from "./local-projects.ts";
import type {
  FullImportProgress,
  FullImportResult,
  FullImportSummary,
  UploadCancelOutcome,
} from "./project-copies.ts";
import type {
  ConnectCancelOutcome,
  ConnectOutcome,
  FolderRegistration,
  GithubConnectionStatus,
  GithubPrepareOptions,
  GithubPrepareOutcome,
  TobbleSyncState,
} from "./tobble.ts";
import type {
  HistoryArchiveAnswer,
  HistoryArchiveListOptions,
  HistoryArchiveReadOptions,
  HistoryArchiveRecordPage,
  HistoryArchiveSourcePage,
  ProjectHistoryResult,
  TranscriptHints,
} from "./transcripts.ts";
import type {InterfaceUpdateState, NativeUpdateState} from "./updates.ts";
import type {
  AccountWindowState,
  NewAccountWindow,
  PrepareReplyPhase,
  PrepareRequest,
  TestAccountSignIn,
  WindowsState,
} from "./windows.ts";

/**
 * The IPC contract between the renderer and the main process. The preload script, the IPC handlers and the
 * renderer derive their types from these tables, so a wrong channel, argument or result does not compile.
 */

export interface ShellConfig {
  readonly platform: string;
  readonly serverUrl: string;
  readonly collaborationUrl: string;
}

/** Renderer-to-main requests with their arguments and results. The main process still validates every argument. */
export interface BridgeRequests {
  "kivo:window:open-project": (projectId: string) => "shown" | "opened";
  "kivo:window:claim-project": (projectId: string | null) => {readonly ok: boolean};
  "kivo:windows:get": () => WindowsState;
  "kivo:window:focus-recent": () => boolean;
  "kivo:window:prepare-reply": (id: string, phase: PrepareReplyPhase) => void;

  "kivo:window:state": () => AccountWindowState;
  "kivo:window:new": () => NewAccountWindow;
  "kivo:window:development-mode": (enabled: boolean) => AccountWindowState;
  "kivo:window:test-account": (slot: 1 | 2) => TestAccountSignIn;

  "kivo:account:get": () => string | null;
  "kivo:account:set": (token: string | null) => TokenPersistence;
  "kivo:account:prepare-change": () => {readonly ok: boolean};
  "kivo:account:cancel-change": () => boolean;
  "kivo:account:expire": (token: string) => boolean;
  "kivo:magic:request": (email: string, invitationCode?: string) => MagicLinkMetadata;
  "kivo:magic:pending": () => MagicLinkMetadata | null;
  "kivo:magic:exchange": () => MagicLinkExchangeResult;
  "kivo:magic:cancel": () => void;

  "kivo:pending-invite": () => string | null;
  "kivo:invite:clear": () => void;
  "kivo:invite:share": (channel: InvitationShareChannel, code: string) => void;

  "kivo:copy": (text: string) => void;
  "kivo:clipboard:files": () => readonly ClipboardFile[];

  "kivo:local-files:get": (scope: LocalFileScope) => LocalFileSharingState;
  "kivo:local-files:set": (scope: LocalFileScope, allowed: boolean) => LocalFileSharingState;

  "kivo:projects:discover": () => DiscoveryResult;
  "kivo:projects:choose": () => DiscoveredProject | null;
  "kivo:projects:preview": (checkoutId: string) => ProjectPreview;
  "kivo:projects:read": (previewId: string, paths: readonly string[]) => ProjectSelection;
  "kivo:projects:preview-git": (checkoutId: string) => GitSnapshotPreview;
  "kivo:projects:export-git": (previewId: string, paths: readonly string[]) => GitSnapshotExport;
  "kivo:projects:reveal": (checkoutId: string) => void;
  "kivo:projects:export-full": (checkoutId: string) => FullImportResult;
  "kivo:projects:upload-resume": (importId: string) => FullImportResult;
  "kivo:projects:upload-cancel": (importId: string) => UploadCancelOutcome;
  "kivo:projects:upload-status": () => readonly FullImportSummary[];
  /** The renderer has recorded the project. `survivedLaunch`: the record was there before the current launch. */
  "kivo:projects:upload-ack": (importId: string, survivedLaunch?: boolean) => void;
  "kivo:projects:uploads-busy": () => boolean;
  "kivo:projects:transcript-hints": () => TranscriptHints;
  "kivo:projects:history": (checkoutId: string) => ProjectHistoryResult;
  "kivo:projects:archive:list": (
    checkoutId: string,
    options: HistoryArchiveListOptions,
  ) => HistoryArchiveAnswer<HistoryArchiveSourcePage>;
  "kivo:projects:archive:read": (
    checkoutId: string,
    options: HistoryArchiveReadOptions,
  ) => HistoryArchiveAnswer<HistoryArchiveRecordPage>;

  "kivo:tobble:connect": (checkoutId: string, projectId: string) => ConnectOutcome;
  "kivo:tobble:cancel": (checkoutId: string) => ConnectCancelOutcome;
  "kivo:tobble:register": (checkoutId: string, projectId: string) => FolderRegistration;
  "kivo:tobble:github:connection": () => GithubConnectionStatus;
  "kivo:tobble:github:prepare": (checkoutId: string, options?: GithubPrepareOptions) => GithubPrepareOutcome;
  "kivo:tobble:github:cancel": (checkoutId: string) => ConnectCancelOutcome;
  "kivo:tobble:get": () => TobbleSyncState;

  "kivo:dictation:status": () => DictationStatus;
  "kivo:dictation:start": (request: DictationRequest) => DictationView;
  "kivo:dictation:get": (id: string) => DictationView;
  "kivo:dictation:stop": (id: string) => DictationView;
  "kivo:dictation:cancel": (id: string) => DictationView;

  "kivo:updates:get": () => NativeUpdateState;
  "kivo:updates:check": () => NativeUpdateState;
  "kivo:updates:install": () => boolean;
  "kivo:renderer:get": () => InterfaceUpdateState;
  "kivo:renderer:check": () => InterfaceUpdateState;
  "kivo:renderer:apply": () => boolean;
  "kivo:renderer:ready": () => boolean;

  /** Handled, but not exposed by the preload script. */
  "kivo:config": () => ShellConfig;
  "kivo:renderer:use-builtin": () => boolean;
}

/** Main-to-renderer events and their payloads. */
export interface BridgeEvents {
  "kivo:windows:changed": WindowsState;
  "kivo:window:prepare": PrepareRequest;
  "kivo:window:state-changed": AccountWindowState;
  /** The pending request's id when a sign-in link was accepted, else "". */
  "kivo:magic-link": string;
  "kivo:invite": string;
  "kivo:projects:upload-progress": FullImportProgress;
  "kivo:tobble:state": TobbleSyncState;
  "kivo:updates:state": NativeUpdateState;
  "kivo:renderer:state": InterfaceUpdateState;
  "kivo:demo-players": DemoPlayerCommand;
}

export type RequestChannel = keyof BridgeRequests;
export type EventChannel = keyof BridgeEvents;
export type RequestResult<Channel extends RequestChannel> = ReturnType<BridgeRequests[Channel]>;

/** Maps each bridge method to its IPC channel. */
export const OPERATIONS = {
  openProjectWindow: "kivo:window:open-project",
  claimWindowProject: "kivo:window:claim-project",
  windows: "kivo:windows:get",
  focusRecentWindow: "kivo:window:focus-recent",
  prepareReply: "kivo:window:prepare-reply",
  getAccountWindowState: "kivo:window:state",
  createAccountWindow: "kivo:window:new",
  setWindowDevelopmentMode: "kivo:window:development-mode",
  signInDevelopmentAccount: "kivo:window:test-account",
  getAccountToken: "kivo:account:get",
  setAccountToken: "kivo:account:set",
  prepareAccountChange: "kivo:account:prepare-change",
  cancelAccountChange: "kivo:account:cancel-change",
  expireAccountToken: "kivo:account:expire",
  requestMagicLink: "kivo:magic:request",
  getPendingMagicLink: "kivo:magic:pending",
  exchangeMagicLink: "kivo:magic:exchange",
  cancelMagicLink: "kivo:magic:cancel",
  clearPendingInvite: "kivo:invite:clear",
  shareInvitation: "kivo:invite:share",
  copyText: "kivo:copy",
  readClipboardFiles: "kivo:clipboard:files",
  getLocalFileSharing: "kivo:local-files:get",
  setLocalFileSharing: "kivo:local-files:set",
  discoverProjects: "kivo:projects:discover",
  chooseProjectFolder: "kivo:projects:choose",
  previewProject: "kivo:projects:preview",
  readProjectSelection: "kivo:projects:read",
  previewGitProject: "kivo:projects:preview-git",
  exportGitProject: "kivo:projects:export-git",
  revealProject: "kivo:projects:reveal",
  exportFullProject: "kivo:projects:export-full",
  resumeProjectUpload: "kivo:projects:upload-resume",
  cancelProjectUpload: "kivo:projects:upload-cancel",
  getProjectUploads: "kivo:projects:upload-status",
  acknowledgeProjectUpload: "kivo:projects:upload-ack",
  projectUploadsBusy: "kivo:projects:uploads-busy",
  readTranscriptHints: "kivo:projects:transcript-hints",
  readProjectHistory: "kivo:projects:history",
  listProjectHistoryArchive: "kivo:projects:archive:list",
  readProjectHistoryArchive: "kivo:projects:archive:read",
  getTobbleState: "kivo:tobble:get",
  getDictationStatus: "kivo:dictation:status",
  startDictation: "kivo:dictation:start",
  getDictation: "kivo:dictation:get",
  stopDictation: "kivo:dictation:stop",
  cancelDictation: "kivo:dictation:cancel",
  getUpdateState: "kivo:updates:get",
  checkForUpdates: "kivo:updates:check",
  installUpdate: "kivo:updates:install",
  getRendererUpdateState: "kivo:renderer:get",
  checkForRendererUpdates: "kivo:renderer:check",
  applyRendererUpdate: "kivo:renderer:apply",
  notifyRendererReady: "kivo:renderer:ready",
} as const satisfies Record<string, RequestChannel>;

/** Methods that are exposed only when the window was created with the given command-line switch. */
export const GATED_OPERATIONS = {
  "--kivo-tobble": {
    connectTobbleProject: "kivo:tobble:connect",
    cancelTobbleConnect: "kivo:tobble:cancel",
    registerTobbleFolder: "kivo:tobble:register",
  },
  "--kivo-tobble-github": {
    getTobbleGithubConnection: "kivo:tobble:github:connection",
    prepareTobbleGithubProject: "kivo:tobble:github:prepare",
    cancelTobbleGithubProject: "kivo:tobble:github:cancel",
  },
} as const satisfies Record<string, Record<string, RequestChannel>>;

export const SUBSCRIPTIONS = {
  onWindowsChanged: "kivo:windows:changed",
  onPrepare: "kivo:window:prepare",
  onAccountWindowState: "kivo:window:state-changed",
  onMagicLink: "kivo:magic-link",
  onInvite: "kivo:invite",
  onProjectUploadProgress: "kivo:projects:upload-progress",
  onTobbleState: "kivo:tobble:state",
  onUpdateState: "kivo:updates:state",
  onRendererState: "kivo:renderer:state",
  onDemoPlayerCommand: "kivo:demo-players",
} as const satisfies Record<string, EventChannel>;

type Operation<Channel extends RequestChannel> = (
  ...args: Parameters<BridgeRequests[Channel]>
) => Promise<RequestResult<Channel>>;

type Operations<Table extends Record<string, RequestChannel>> = {
  readonly [Member in keyof Table]: Operation<Table[Member]>;
};

type Subscriptions<Table extends Record<string, EventChannel>> = {
  readonly [Member in keyof Table]: (callback: (payload: BridgeEvents[Table[Member]]) => void) => () => void;
};

export interface BridgeValues {
  readonly platform: string;
  readonly serverUrl: string;
  readonly collaborationUrl: string;
  /** True in the child process of an additional account window. */
  readonly isAccountWindowChild: boolean;
}

/** The type of `window.orbelle`, which is undefined in a plain browser. */
export type OrbelleBridge = BridgeValues &
  Operations<typeof OPERATIONS> &
  Subscriptions<typeof SUBSCRIPTIONS> &
  Partial<Operations<(typeof GATED_OPERATIONS)["--kivo-tobble"]>> &
  Partial<Operations<(typeof GATED_OPERATIONS)["--kivo-tobble-github"]>>;

/** The prefix that Electron adds to the message of a rejected `ipcRenderer.invoke`. */
export const TRANSPORT_PREFIX = /^Error invoking remote method '[^']*':\s*(?:Error:\s*)?/;
