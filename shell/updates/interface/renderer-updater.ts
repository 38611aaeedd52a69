import {hash} from "node:crypto";
import type {InterfaceUpdateState} from "#shared/bridge/updates.ts";
import {singleFlight} from "#shared/single-flight.ts";
import type {App} from "#shell/electron-types.ts";
import {reportUnexpected} from "#shell/unexpected-errors.ts";
import type {ActiveInterfaceRoot} from "#shell/windows/interface/interface-files.ts";
import {scheduleChecks} from "../feed.ts";
import {readArchive} from "../format/archive-reader.ts";
import {ENVELOPE_NAME, verifyEnvelope} from "../format/envelope.ts";
import {LIMITS} from "../format/limits.ts";
import {applicable, type InterfaceUpdateManifest, validateManifest} from "../format/manifest.ts";
import {createPublishedState} from "../published-state.ts";
import {bootVerify} from "./boot-verify.ts";
import {type Fetch, fetchBytes} from "./download.ts";
import {createHealthWindow, type HealthWindowOptions} from "./health-window.ts";
import {accept, detach, MAX_REASON_LENGTH, promoteStaged, quarantine, rollbackFloor} from "./record.ts";
import {type InterfaceUpdateSettings, resolveSettings} from "./settings.ts";
import {STATES, type StatePatch} from "./states.ts";
import {createInterfaceStore} from "./store.ts";

export interface QuarantineNotice {
  readonly version: string;
  readonly reason: string;
  /** The version that is active now; null for the built-in interface. */
  readonly fallback: string | null;
}

export interface InterfaceUpdateControllerOptions {
  readonly app: Pick<App, "getVersion" | "isPackaged">;
  readonly feedUrl?: string;
  /** The configuration's `rendererUpdateKeys`. */
  readonly keys?: readonly unknown[];
  /** The store's folder. */
  readonly directory: string;
  readonly fetch: Fetch;
  /** Runs the health probe in the lead window. */
  readonly evaluateInPage: (script: string) => Promise<unknown>;
  readonly onState?: (state: InterfaceUpdateState) => void;
  /** Called when a version has been staged. */
  readonly onReady?: (state: InterfaceUpdateState) => void;
  /** Called when the running version failed its health check. Every window must reload. */
  readonly onQuarantine?: (notice: QuarantineNotice) => void;
  readonly applyStagedAtBoot?: boolean;
  readonly platform?: NodeJS.Platform;
  readonly now?: () => number;
}

type FailureResult =
  | {readonly quarantined: true; readonly fallback: string | null}
  | {readonly quarantined: false; readonly failures?: number};

export type InterfaceUpdateController = ReturnType<typeof createRendererUpdater>;

/**
 * Replaces the renderer bundle with signed packages: download, stage, apply, health check, and fall back.
 *
 * A change takes effect in memory even if saving it fails. The operation then rejects, but still publishes its
 * state and runs its callbacks, so that the windows always follow `activeRoot()`.
 */
export function createRendererUpdater({
  app,
  feedUrl,
  keys = [],
  directory,
  fetch,
  evaluateInPage,
  onState,
  onReady,
  onQuarantine,
  applyStagedAtBoot = true,
  platform = process.platform,
  now = Date.now,
}: InterfaceUpdateControllerOptions) {
  const appVersion = app.getVersion();
  const store = createInterfaceStore(directory, now);
  const health = createHealthWindow(evaluateInPage);
  const state = createPublishedState<InterfaceUpdateState>(
    {status: "disabled", version: null, appVersion, message: "Checking interface update configuration."},
    onState,
  );
  /** Set once `initialize` has succeeded. */
  let enabled: InterfaceUpdateSettings | undefined;
  let disposed = false;
  /** The version that has seemed broken since this launch. It is counted once, however many windows load it. */
  let suspected: string | undefined;
  let initialized: Promise<void> | undefined;
  let cancelChecks: (() => void) | undefined;

  const activeVersion = () => store.active()?.version ?? null;
  const publish = (patch: StatePatch = {}) => state.patch({...patch, version: activeVersion()});
  const publishChecked = (patch: StatePatch) => publish({...patch, checkedAt: new Date(now()).toISOString()});

  function gate(manifest: InterfaceUpdateManifest) {
    const record = store.record();
    const lastAccepted = rollbackFloor(record, appVersion);
    return applicable(manifest, {appVersion, lastAccepted, quarantined: record.quarantined});
  }

  async function setUp(): Promise<void> {
    const settings = resolveSettings({appVersion, isPackaged: app.isPackaged, keys, feedUrl, platform});
    if ("disabled" in settings) return publish({message: settings.disabled});
    try {
      await store.open();
      await bootVerify(store, {appVersion, keys: settings.keys, now});
      if (applyStagedAtBoot) await applyStaged();
    } catch (error) {
      reportUnexpected("Interface updates", error);
      store.reset();
      return publish(STATES.storageUnavailable);
    }
    if (disposed) return;
    enabled = settings;
    publish(state.get().status === "disabled" ? STATES.idle : {});
  }

  function initialize(): Promise<void> {
    initialized ??= setUp();
    return initialized;
  }

  /** Waits for `initialize`. Returns undefined if the updater is disabled or stopped. */
  async function whenRunning(): Promise<InterfaceUpdateSettings | undefined> {
    await initialize();
    return disposed ? undefined : enabled;
  }

  async function downloadLatest({feed, keys}: InterfaceUpdateSettings): Promise<void> {
    publish(STATES.checking);
    const envelope = await fetchBytes(fetch, feed + ENVELOPE_NAME, {limit: LIMITS.envelope});
    const manifest = validateManifest(verifyEnvelope(envelope, keys).payload, {now});
    const {version, archive} = manifest;
    const {ok, reason} = gate(manifest);
    if (reason === "bridge" || reason === "shell-too-old") return publishChecked(STATES.needsNewerApp);
    if (!ok || version === store.record().previous) return publishChecked(STATES.upToDate);
    if (disposed) return;

    let percent = 0;
    publish(STATES.downloading(version, percent));
    const bytes = await fetchBytes(fetch, feed + archive.name, {
      limit: archive.size,
      exact: true,
      onProgress(received) {
        const before = percent;
        percent = Math.floor((received * 100) / archive.size);
        if (percent !== before) publish(STATES.downloading(version, percent));
      },
    });
    if (hash("sha512", bytes, "base64") !== archive.sha512) throw new Error("Archive digest mismatch");
    const files = readArchive(bytes, manifest);
    if (disposed) return;

    await store.add(manifest, files, envelope);
    publishChecked(STATES.staged(version));
    onReady?.(state.get());
  }

  const check = singleFlight(async (): Promise<InterfaceUpdateState> => {
    const settings = await whenRunning();
    const staged = store.staged();
    if (settings && staged) publish(STATES.staged(staged.version));
    else if (settings)
      await downloadLatest(settings).catch(error => {
        reportUnexpected("Interface update", error);
        publish(STATES.checkFailed);
      });
    return state.get();
  });

  async function applyStaged(): Promise<boolean> {
    const staged = store.staged();
    if (!staged) return false;
    const {ok} = gate(staged);
    await store
      .save(ok ? promoteStaged(store.record()) : detach(store.record(), staged.version))
      .finally(() => publish(ok ? STATES.applied(staged.version) : STATES.idle));
    return ok;
  }

  async function markHealthy(version: string | null): Promise<boolean> {
    if (version === null || version !== activeVersion()) return false;
    health.cancel();
    await store
      .save(accept(store.record(), version))
      .finally(() => publish(store.staged() ? {} : STATES.healthy(version)));
    return true;
  }

  /** Counts a failure that alone does not condemn the version. Returns the new count. */
  async function countFailure(version: string): Promise<number> {
    const record = store.record();
    const failures = (record.failures[version] ?? 0) + 1;
    await store.save({...record, failures: {...record.failures, [version]: failures}});
    return failures;
  }

  async function markFailed(version: string, reason = "load-failure"): Promise<FailureResult> {
    const record = store.record();
    if (!enabled || version !== record.current) return {quarantined: false};
    // An accepted version keeps running; repeated failures quarantine it at the next launch.
    if (version !== record.awaitingHealth) return {quarantined: false, failures: await countFailure(version)};
    health.cancel();
    const next = quarantine(record, version, reason, now());
    const fallback = store.manifestOf(next.current)?.version ?? null;
    await store.save({...next, current: fallback}).finally(() => {
      publish(STATES.quarantined(fallback));
      onQuarantine?.({version, reason: reason.slice(0, MAX_REASON_LENGTH), fallback});
    });
    return {quarantined: true, fallback};
  }

  return {
    /** Verifies the store and applies a staged version. Must finish before the first window loads. */
    initialize,
    /** Checks the feed and stages a newer version. Never rejects; concurrent calls share one check. */
    check,
    /** Accepts the current version, which raises the rollback floor. */
    markHealthy,
    /** Quarantines the current version if it has not proved healthy yet; otherwise counts the failure. */
    markFailed,

    async useBuiltIn(): Promise<boolean> {
      if (!(await whenRunning())) return false;
      health.cancel();
      await store
        .save({...store.record(), current: null, previous: null, awaitingHealth: null})
        .finally(() => publish(STATES.builtIn(store.staged() !== undefined)));
      return true;
    },

    /** Null for the built-in interface. */
    activeRoot(): ActiveInterfaceRoot | null {
      const manifest = enabled && store.active();
      if (!manifest) return null;
      const {version, files} = manifest;
      return {version, dir: store.folderOf(version), files: new Set(files.map(({path}) => path))};
    },

    /** Starts the health check if the active version needs one. Returns a function that cancels it. */
    armHealthWindow(options?: HealthWindowOptions): () => void {
      const version = activeVersion();
      const isAwaited = () => enabled && !disposed && store.record().awaitingHealth === version;
      if (version === null || !isAwaited()) return () => {};
      const save = (change: () => Promise<unknown>) => {
        if (!isAwaited()) return;
        change().catch(() => {
          // It could not be saved, so the next launch repeats the health check.
        });
      };
      return health.arm(
        {
          onVerdict: verdict =>
            save(() => (verdict === "healthy" ? markHealthy(version) : markFailed(version, verdict))),
          // The user may give up before the verdict. The page may also just be slow, so it keeps its full time.
          onSuspicion() {
            if (suspected === version) return;
            suspected = version;
            save(() => countFailure(version));
          },
        },
        options,
      );
    },

    /** Makes the staged version current. The caller then reloads every window. */
    async apply(): Promise<boolean> {
      return (await whenRunning()) ? applyStaged() : false;
    },

    getState: state.get,
    getRecord: () => structuredClone(store.record()),

    /** Starts the timed checks. */
    async start(): Promise<void> {
      if (await whenRunning()) cancelChecks ??= scheduleChecks(check);
    },

    /** A stopped updater cannot be restarted. */
    stop(): void {
      disposed = true;
      state.freeze();
      cancelChecks?.();
      health.cancel();
    },
  };
}
