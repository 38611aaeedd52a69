import type {LocalFileScope, LocalFileSharingState} from "#shared/bridge/device.ts";
import type {FolderRegistration, TobbleSyncState} from "#shared/bridge/tobble.ts";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import type {GetOwner} from "../account/account-transition.ts";
import type {BridgeHandlers, ChannelOptions, TrustedSender} from "../bridge/channels.ts";
import type {ConfigurationFile} from "../configuration.ts";
import type {App, Net} from "../electron-types.ts";
import type {DiscoveryService} from "../local-projects/project-discovery.ts";
import type {InterfaceUpdater, NativeUpdater} from "../updates/updaters.ts";
import type {WindowPage} from "../windows/platform-window.ts";
import type {StoppableWork} from "../windows/stoppable-work.ts";

/**
 * Placeholders for the features that are not implemented yet. An implemented feature owns its types, is imported
 * directly by its file in `features/`, and removes its entry here; the last one deletes this file.
 */
export interface DesktopServices {
  readonly tobble?: TobbleServices;

  readonly projectMemory?: ProjectMemoryServices;

  readonly dictation?: DictationServices;

  readonly localFiles?: LocalFileServices;

  readonly nativeUpdates?: NativeUpdateServices;

  readonly interfaceUpdates?: InterfaceUpdateServices;
}

export interface ConnectedFolder {
  readonly path: string;
  readonly project: string;
}

interface FolderTask extends ConnectedFolder {
  readonly signal: AbortSignal;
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

/** Where the running application is installed. */
export interface ApplicationLocation {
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
  /** Reads the connected folders; a malformed file yields none. */
  readRegistry(file: string): Promise<readonly ConnectedFolder[]>;
  installLauncher(
    options: ApplicationLocation & {readonly home: string; readonly mode: "install" | "repair"},
  ): Promise<LauncherInstall>;
  launcherReady(install: LauncherInstall | null): boolean;
  runnerFor(
    options: ApplicationLocation & {readonly install: LauncherInstall | null; readonly appPath: string},
  ): TobbleRunner;
  registerTobbleConnect(
    options: ChannelOptions & {
      readonly discovery: DiscoveryService;
      readonly getRunner: () => Promise<TobbleRunner>;
      readonly beforeConnect?: (task: FolderTask) => Promise<unknown>;
      readonly onConnected: (folder: ConnectedFolder) => unknown;
      readonly onRegister: (folder: ConnectedFolder) => Promise<FolderRegistration>;
    },
  ): StoppableWork;
}

export interface ProjectMemoryBroker {
  register(folder: ConnectedFolder): Promise<unknown>;
  /** Revokes what was granted and keeps serving. */
  invalidate(): Promise<unknown>;
  /** A closed broker cannot be reused. */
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
