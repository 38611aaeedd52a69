import type {LocalFileScope, LocalFileSharingState} from "#shared/bridge/device.ts";
import type {FolderRegistration, TobbleSyncState} from "#shared/bridge/tobble.ts";
import type {GetOwner} from "../account/account-transition.ts";
import type {ChannelOptions} from "../bridge/channels.ts";
import type {DiscoveryService} from "../local-projects/project-discovery.ts";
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
