import type {LocalFileScope, LocalFileSharingState} from "#shared/bridge/device.ts";
import type {
  DiscoveredCheckout,
  DiscoveredProject,
  DiscoveryResult,
  GitSnapshotExport,
  GitSnapshotPreview,
  ProjectPreview,
  ProjectSelection,
} from "#shared/bridge/local-projects.ts";
import type {FolderRegistration, GithubResolution, TobbleSyncState} from "#shared/bridge/tobble.ts";
import type {ProjectHistoryResult} from "#shared/bridge/transcripts.ts";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import type {BridgeHandlers, Broadcast, TrustedSender} from "../bridge/channels.ts";
import type {App, BrowserWindow, Dialog, Net, Shell, WebContents} from "../electron-types.ts";
import type {WindowPage} from "../windows/platform-window.ts";
import type {ConfigurationFile} from "./configuration.ts";

/**
 * The areas of the desktop program that plug into the shell. `shell/main.ts` names those that are there; without
 * an area the shell starts, runs and quits all the same, and its channels have no answer.
 */
export interface DesktopServices {
  /** Finds the projects of this computer, copies them whole, and reads the transcripts of local agents. */
  readonly localProjects?: LocalProjectServices;
  /** Connects folders to projects by the Tobble tool and keeps them fresh; needs `localProjects`. */
  readonly tobble?: TobbleServices;
  /** Prepares GitHub repositories for Connect and gives Git its credentials; needs `localProjects`. */
  readonly github?: GithubServices;
  /** Lets agents in connected folders read the knowledge of their project. */
  readonly projectMemory?: ProjectMemoryServices;
  /** Turns speech into text on this device. */
  readonly dictation?: DictationServices;
  /** Sends files of this computer to the agents of a session that the user allowed. */
  readonly localFiles?: LocalFileServices;
  /** Replaces the whole application by signed installers. */
  readonly nativeUpdates?: NativeUpdateServices;
  /** Replaces the interface alone by signed packages. */
  readonly interfaceUpdates?: InterfaceUpdateServices;
}

/** What answers channels of its own is given. */
export interface ChannelOptions {
  readonly handlers: BridgeHandlers;
  readonly trusted: TrustedSender;
}

/** The account's token; none while signed out or while the account changes. */
export type GetOwner = () => string | null;

/** Work that a window or an account started, and that must not outlive it. */
export interface StoppableWork {
  /** Stops all of it and settles once it has stopped. */
  invalidate(): Promise<unknown>;
  /** Stops what the window with this page started. */
  invalidateSender(page: WindowPage): Promise<unknown>;
  /** Stops all of it for good. */
  shutdown(): unknown;
}

export interface ConnectedFolder {
  readonly path: string;
  readonly project: string;
}

interface FolderTask extends ConnectedFolder {
  readonly signal: AbortSignal;
}

export interface CheckoutRecord {
  readonly checkout: DiscoveredCheckout;
  readonly name: string;
  readonly git: boolean;
}

export interface ProjectDiscovery {
  discover(): Promise<DiscoveryResult>;
  chooseFolder(folder: string): Promise<DiscoveredProject>;
  preview(checkoutId: string): Promise<ProjectPreview>;
  readSelection(previewId: string, paths: readonly string[]): Promise<ProjectSelection>;
  getCheckout(checkoutId: string): Promise<CheckoutRecord>;
  previewGit(checkoutId: string): Promise<GitSnapshotPreview>;
  exportGit(previewId: string, paths: readonly string[]): Promise<GitSnapshotExport>;
}

export interface ProjectCopyOptions {
  readonly serviceUrl: string;
  readonly getOwner: GetOwner;
  /** Where unfinished copies are kept. */
  readonly directory: string;
  readonly appVersion: string;
  /** Runs before the service is asked for an upload. */
  readonly beforeCreate?: (upload: {
    readonly checkoutPath: string;
    readonly importId: string;
    readonly signal: AbortSignal;
  }) => Promise<unknown>;
  readonly broadcast: Broadcast;
  readonly keepAwake: {start(): number; stop(id: number): void};
}

export interface ProjectDiscoveryOptions extends ChannelOptions {
  readonly dialog: Pick<Dialog, "showOpenDialog">;
  readonly shell: Pick<Shell, "showItemInFolder">;
  /** The window of a page, else the one that leads. */
  readonly getWindow: (page: WebContents) => BrowserWindow | null;
  readonly chosenFoldersFile: string;
  readonly fullImport: ProjectCopyOptions;
}

interface ProjectHistoryReader {
  read(checkoutId: string): Promise<ProjectHistoryResult>;
}

export interface LocalProjectServices {
  registerProjectDiscovery(
    options: ProjectDiscoveryOptions,
  ): ProjectDiscovery & {readonly fullImport: {shutdown(): void} | null};
  createProjectHistoryReader(discovery: ProjectDiscovery): ProjectHistoryReader;
  registerProjectHistory(options: ChannelOptions & {readonly reader: ProjectHistoryReader}): void;
  registerProjectHistoryArchive(
    options: ChannelOptions & {readonly discovery: ProjectDiscovery; readonly getOwner: GetOwner},
  ): {
    /** Drops the reader of one window, or all of them. */
    invalidate(page?: WindowPage): void;
  };
}

/** How the Tobble tool is started. */
export interface TobbleRunner {
  readonly file: string;
  readonly args: readonly string[];
  readonly env: Readonly<Record<string, string>>;
}

export interface LauncherInstall {
  readonly status: "installed" | "repaired" | "current" | "absent" | "foreign" | "skipped" | "error";
  readonly reason?: string;
  readonly launcher: string;
  readonly links: readonly {readonly path: string; readonly status: string; readonly reason?: string}[];
  readonly warning: string | null;
}

/** Where the running application lies. */
export interface ApplicationPlace {
  readonly packaged: boolean;
  readonly execPath: string;
  readonly resourcesPath: string;
}

export interface TobbleSyncService {
  getState(): TobbleSyncState;
  start(): void;
  stop(): void;
  add(folder: ConnectedFolder): Promise<FolderRegistration>;
  /** Refreshes the folders that were missed while the system slept or was offline. */
  catchUp(): unknown;
}

export interface TobbleServices {
  createTobbleSyncService(options: {
    readonly file: string;
    readonly getRunner: () => TobbleRunner | Promise<TobbleRunner>;
    readonly isOnline: () => boolean;
    readonly onState: (state: TobbleSyncState) => void;
  }): TobbleSyncService;
  /** The connected folders of the service's file; whatever is malformed reads as none. */
  readRegistry(file: string): Promise<readonly ConnectedFolder[]>;
  installLauncher(
    options: ApplicationPlace & {readonly home: string; readonly mode: "install" | "repair"},
  ): Promise<LauncherInstall>;
  launcherReady(install: LauncherInstall | null): boolean;
  runnerFor(
    options: ApplicationPlace & {readonly install: LauncherInstall | null; readonly appPath: string},
  ): TobbleRunner;
  registerTobbleConnect(
    options: ChannelOptions & {
      readonly discovery: ProjectDiscovery;
      readonly getRunner: () => Promise<TobbleRunner>;
      readonly beforeConnect?: (task: FolderTask) => Promise<unknown>;
      readonly onConnected: (folder: ConnectedFolder) => unknown;
      readonly onRegister: (folder: ConnectedFolder) => Promise<FolderRegistration>;
    },
  ): StoppableWork;
}

export interface GithubServices {
  createTobbleGithubClient(options: {
    readonly serviceUrl: string;
    readonly getOwnerToken: GetOwner;
    readonly openExternal: (url: string) => Promise<void>;
  }): GithubClient;
  createTobbleGithubDesktop(options: {
    readonly serviceUrl: string;
    readonly client: GithubClient;
    readonly controlRoot: string;
    readonly brokerRoot: string;
  }): GithubDesktop;
  registerTobbleGithub(
    options: ChannelOptions & {readonly discovery: ProjectDiscovery} & Pick<
        GithubDesktop,
        "client" | "repository" | "onPrepared"
      >,
  ): StoppableWork;
}

/** The service's side of GitHub; only the GitHub area looks inside. */
export type GithubClient = object;

export interface GithubDesktop extends Pick<StoppableWork, "invalidate" | "shutdown"> {
  readonly client: GithubClient;
  readonly repository: object;
  onPrepared(folder: string, resolved: GithubResolution, signal?: AbortSignal): Promise<unknown>;
  beforeCreate: NonNullable<ProjectCopyOptions["beforeCreate"]>;
  beforeConnect(task: FolderTask): Promise<unknown>;
  /** Serves Git's credentials again when the account is connected to GitHub. */
  resumeCredentials(signal?: AbortSignal): Promise<unknown>;
}

export interface ProjectMemoryBroker {
  register(folder: ConnectedFolder): Promise<unknown>;
  /** Revokes what was granted and keeps serving. */
  invalidate(): Promise<unknown>;
  /** Stops for good; a new broker takes its place. */
  close(): Promise<unknown>;
}

export interface ProjectMemoryServices {
  createProjectMemoryBroker(options: {
    readonly serviceUrl: string;
    readonly controlRoot: string;
    readonly getOwnerToken: GetOwner;
  }): ProjectMemoryBroker;
}

export interface DictationServices {
  registerDictation(options: ChannelOptions & {readonly getOwner: GetOwner}): {
    cancelAll(): Promise<unknown>;
    cancelSender(page: WindowPage): Promise<unknown>;
  };
}

export interface LocalFileSharing {
  get(scope: unknown): Promise<LocalFileSharingState>;
  set(scope: unknown, allowed: unknown): Promise<LocalFileSharingState>;
  /** Ends every live grant; the remembered choices stay. */
  invalidate(): void;
  /** Ends the live grant of one session. */
  release(scope: LocalFileScope): void;
}

export interface LocalFileServices {
  createLocalFileSharing(options: {
    readonly serviceUrl: string;
    readonly getAccount: () => {readonly id: string; readonly token: string} | null;
    readonly preferencesFile: string;
  }): LocalFileSharing;
}

interface Updater<State> {
  /** The state after the check and, where there is something new, its download. */
  check(): Promise<State>;
  getState(): State;
  /** Begins the timed checks. */
  start(): Promise<unknown>;
  /** Final for this process. */
  stop(): void;
}

export interface NativeUpdater extends Updater<NativeUpdateState> {
  /** Quits and installs; false when that could not start. */
  install(): boolean | Promise<boolean>;
}

export interface NativeUpdateServices {
  /** Loads the package that downloads and installs; called only where it can update something. */
  createMacUpdater(options: object): unknown;
  createDesktopUpdater(options: {
    readonly app: App;
    readonly feedUrl: string;
    readonly loadUpdater: NativeUpdateServices["createMacUpdater"];
    readonly onState: (state: NativeUpdateState) => void;
    readonly onReady: () => void;
    readonly onInstallFailed: () => void;
  }): NativeUpdater;
  registerUpdateIPC(
    handlers: BridgeHandlers,
    trusted: TrustedSender,
    updater: NativeUpdater,
    confirmInstall: () => Promise<boolean>,
  ): void;
}

/** The files of the interface update that the windows load. */
export interface ActiveInterfaceRoot {
  readonly version: string;
  readonly dir: string;
  readonly files: ReadonlySet<string>;
}

export interface InterfaceUpdater extends Updater<InterfaceUpdateState> {
  initialize(): Promise<unknown>;
  activeRoot(): ActiveInterfaceRoot | null;
  /** Watches whether the interface in the health window works; answers how to stop watching. */
  armHealthWindow(): () => void;
  markFailed(version: string, reason: string): Promise<unknown>;
  apply(): Promise<boolean>;
  useBuiltIn(): Promise<boolean>;
}

export interface InterfaceUpdateServices {
  createRendererUpdater(options: {
    readonly app: App;
    readonly feedUrl: string;
    readonly keys: NonNullable<ConfigurationFile["rendererUpdateKeys"]>;
    readonly directory: string;
    readonly fetch: Net["fetch"];
    readonly onState: (state: InterfaceUpdateState) => void;
    readonly onReady: () => void;
    readonly onQuarantine: () => void;
    readonly evaluateInPage: (script: string) => Promise<unknown>;
  }): InterfaceUpdater;
  registerRendererUpdateIPC(
    handlers: BridgeHandlers,
    trusted: TrustedSender,
    updater: InterfaceUpdater,
    hooks: {
      readonly confirmApply: () => Promise<boolean>;
      readonly confirmUseBuiltIn: () => Promise<boolean>;
      readonly getActiveVersion: () => string | null;
    },
  ): void;
}
