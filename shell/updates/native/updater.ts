/*
 * Keeps the desktop app current from a beta feed through an electron-updater instance that is
 * loaded lazily. `initialize` settles once whether updates are possible here; until then, and
 * whenever they are not, `updater` stays undefined and the other methods have nothing to act on.
 * `check` then asks the feed and downloads, while progress, completion and errors come back as
 * events that patch one published state. `install` acts only on the "ready" status that a
 * completed download sets. `stop` ends the controller for good, and code that resumes after an
 * await tests `disposed` to notice it.
 */
import type {NativeUpdateState} from "#shared/bridge/updates.ts";
import {singleFlight} from "#shared/single-flight.ts";
import type {App} from "#shell/electron-types.ts";
import {type Disabled, resolveFeed, scheduleChecks} from "../feed.ts";
import {createPublishedState} from "../published-state.ts";
import {macSigningStatus} from "./mac-signing-status.ts";
import {validateUpdateInfo} from "./update-info.ts";

export interface FeedOptions {
  readonly provider: "generic";
  readonly url: string;
  readonly channel: "beta";
  readonly useMultipleRangeRequest: false;
}

/**
 * The "update-downloaded" payload is left as `unknown`, so it has to go through
 * `validateUpdateInfo` before its version is used.
 */
interface Subscribe {
  (event: "error", listener: () => void): unknown;
  (event: "download-progress", listener: (progress: {readonly percent: number}) => void): unknown;
  (event: "update-downloaded", listener: (info: unknown) => void): unknown;
}

/** The part of electron-updater that we use. It verifies the installer's checksum and code signature. */
export interface UpdaterPackage {
  autoDownload: boolean;
  autoInstallOnAppQuit: boolean;
  allowPrerelease: boolean;
  allowDowngrade: boolean;
  channel: string | null;
  logger: unknown;
  readonly on: Subscribe;
  readonly off: Subscribe;
  checkForUpdates(): Promise<{readonly isUpdateAvailable: boolean; readonly updateInfo: unknown} | null>;
  downloadUpdate(): Promise<unknown>;
  quitAndInstall(isSilent: boolean, runAfterInstall: boolean): void;
}

export interface DesktopUpdateControllerOptions {
  readonly app: Pick<App, "getVersion" | "isPackaged">;
  readonly feedUrl?: string;
  readonly loadUpdater: (options: FeedOptions) => Promise<UpdaterPackage>;
  readonly signingStatus?: (executable: string) => Promise<boolean>;
  readonly platform?: NodeJS.Platform;
  readonly executable?: string;
  readonly onState?: (state: NativeUpdateState) => void;
  /** Called when an update has been downloaded. */
  readonly onReady?: (state: NativeUpdateState) => void;
  /** Called when an install fails after `install` returned true. */
  readonly onInstallFailed?: () => void;
}

const MESSAGES = {
  notPackaged: "Automatic updates are available in the installed desktop app.",
  notMac: "Automatic updates are currently configured for the macOS beta.",
  unsigned:
    "This local test build is not signed for distribution. Install the first signed beta manually to enable automatic updates. Your account and projects will stay in place.",
  idle: "Beta updates download automatically. You choose when to restart.",
  checking: "Checking for beta updates…",
  current: "You have the latest beta version.",
  downloading: "Downloading the beta update. You can keep working.",
  ready: (version: string) => `Version ${version} is downloaded. Restart when you’re ready to install it.`,
  installing: "Verifying and installing the update. Lumora will restart.",
  failed: "The update could not be checked or downloaded. Your current app is unchanged. Try again later.",
};

export type DesktopUpdateController = ReturnType<typeof createDesktopUpdater>;

/** Replaces the whole application with a signed installer. Downloads on its own, but installs only on request. */
export function createDesktopUpdater({
  app,
  feedUrl,
  loadUpdater,
  signingStatus = macSigningStatus,
  platform = process.platform,
  executable = process.execPath,
  onState,
  onReady,
  onInstallFailed,
}: DesktopUpdateControllerOptions) {
  // The status stays "disabled" until `setUp` succeeds. When a setting rules updates out, only the
  // message is replaced, so the reason is shown under that same status.
  const state = createPublishedState<NativeUpdateState>(
    {
      status: "disabled",
      version: app.getVersion(),
      channel: "beta",
      message: "Checking update configuration.",
    },
    onState,
  );
  /** Undefined while updates are disabled, and after `stop`. */
  let updater: UpdaterPackage | undefined;
  // True from the `quitAndInstall` call until an error. It tells `onError` whether a failure
  // belongs to the install or to a check or download.
  let installing = false;
  let disposed = false;
  // Shared by all callers, so `setUp` runs at most once. A failure is turned into the error state
  // and the promise still resolves, so later calls don't repeat the setup.
  let initialized: Promise<void> | undefined;
  let cancelChecks: (() => void) | undefined;

  const fail = () => state.patch({status: "error", percent: undefined, message: MESSAGES.failed});

  // Clears `installing` before anything else, keeping the old value so that `onInstallFailed` runs
  // for install errors only. An error during a plain check or download changes just the state.
  function onError(): void {
    const wasInstalling = installing;
    installing = false;
    fail();
    try {
      if (wasInstalling) onInstallFailed?.();
    } catch {
      // Throwing from the package's emitter would be an uncaught exception.
    }
  }

  function onProgress({percent}: {readonly percent: number}): void {
    // Late progress events must not alter a finished or failed state, and a non-finite percent is
    // dropped. Others are clamped: 104.2 becomes 100 and -3 becomes 0.
    if (state.get().status === "downloading" && Number.isFinite(percent))
      state.patch({percent: Math.min(100, Math.max(0, percent))});
  }

  function onDownloaded(info: unknown): void {
    try {
      const {version} = validateUpdateInfo(info);
      // This is the one place that sets "ready". `install` and `check` both test for it, so an
      // update whose info fails validation can't be installed.
      state.patch({status: "ready", latestVersion: version, percent: 100, message: MESSAGES.ready(version)});
      onReady?.(state.get());
    } catch {
      fail();
    }
  }

  // The first obstacle found supplies the message. The signing check comes last, so it runs only
  // for a packaged macOS app with a usable feed.
  async function resolveSettings(): Promise<{readonly feed: string} | Disabled> {
    if (!app.isPackaged) return {disabled: MESSAGES.notPackaged};
    const resolved = resolveFeed(feedUrl);
    if ("disabled" in resolved) return resolved;
    if (platform !== "darwin") return {disabled: MESSAGES.notMac};
    return (await signingStatus(executable)) ? resolved : {disabled: MESSAGES.unsigned};
  }

  async function setUp(): Promise<void> {
    const settings = await resolveSettings();
    if ("disabled" in settings) return state.patch({message: settings.disabled});
    // `stop` may have been called during the await. Tested again after loading, because listeners
    // added then would come after `stop` had already removed its own.
    if (disposed) return;
    const loaded = await loadUpdater({
      provider: "generic",
      url: settings.feed,
      channel: "beta",
      useMultipleRangeRequest: false,
    });
    if (disposed) return;
    // `downloadLatest` starts the download itself, after validating the version and publishing
    // "downloading". Quitting normally must not install either, since that is left to the user.
    loaded.autoDownload = false;
    loaded.autoInstallOnAppQuit = false;
    loaded.allowPrerelease = true;
    loaded.channel = "beta";
    // Must follow `channel`, whose setter turns downgrades on.
    loaded.allowDowngrade = false;
    loaded.logger = null;
    loaded.on("error", onError);
    loaded.on("download-progress", onProgress);
    loaded.on("update-downloaded", onDownloaded);
    // Assigned only once the package is configured and its listeners are attached, so no check can
    // run on a half-prepared updater.
    updater = loaded;
    state.patch({status: "idle", message: MESSAGES.idle});
  }

  function initialize(): Promise<void> {
    initialized ??= setUp().catch(fail);
    return initialized;
  }

  async function downloadLatest(source: UpdaterPackage): Promise<void> {
    state.patch({status: "checking", percent: undefined, message: MESSAGES.checking});
    const result = await source.checkForUpdates();
    if (disposed) return;
    // Runs before the availability test, so info that fails validation ends in the error state
    // even if no update was offered.
    const {version} = validateUpdateInfo(result?.updateInfo);
    if (!result?.isUpdateAvailable)
      return state.patch({status: "current", checkedAt: new Date().toISOString(), message: MESSAGES.current});
    state.patch({status: "downloading", latestVersion: version, percent: 0, message: MESSAGES.downloading});
    // Resolving doesn't make the update ready; `onDownloaded` does that when the event arrives. A
    // rejection reaches the `catch` in `check`.
    await source.downloadUpdate();
  }

  const check = singleFlight(async (): Promise<NativeUpdateState> => {
    await initialize();
    // A downloaded update is kept: another check would overwrite "ready" with "checking" and
    // `install` would refuse. The updater is passed as an argument because `stop` may clear the
    // variable midway.
    if (updater && state.get().status !== "ready" && !installing) await downloadLatest(updater).catch(fail);
    return state.get();
  });

  return {
    initialize,
    /** Checks the feed and downloads a newer version. Never rejects; concurrent calls share one check. */
    check,
    getState: state.get,

    /** Starts the timed checks. */
    async start(): Promise<void> {
      await initialize();
      // A second `start` keeps the existing schedule, so timers don't pile up.
      if (updater) cancelChecks ??= scheduleChecks(check);
    },

    /** Quits and installs the downloaded update. Returns false if the install could not start. */
    install(): boolean {
      if (!updater || installing || state.get().status !== "ready") return false;
      // Set before the call, so that an error event following it is treated as a failed install.
      // The status remains "ready" meanwhile, and this flag is what blocks a second install.
      installing = true;
      state.patch({message: MESSAGES.installing});
      try {
        updater.quitAndInstall(false, true);
        return true;
      } catch {
        installing = false;
        fail();
        return false;
      }
    },

    /** A stopped updater cannot install, report errors or be restarted. */
    stop(): void {
      // The flag and the freeze come first, so work still in flight can neither continue past its
      // next `disposed` test nor publish a state.
      disposed = true;
      state.freeze();
      cancelChecks?.();
      updater?.off("error", onError);
      updater?.off("download-progress", onProgress);
      updater?.off("update-downloaded", onDownloaded);
      updater?.on("error", () => {
        // A request in flight may still fail, and an error event without a listener throws.
      });
      updater = undefined;
    },
  };
}
