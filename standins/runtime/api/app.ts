import {spawn} from "node:child_process";
import {existsSync, mkdirSync, readFileSync} from "node:fs";
import {homedir, tmpdir} from "node:os";
import {dirname, join, resolve} from "node:path";
import type {AboutPanelOptionsOptions, App} from "electron";
import rootManifest from "#package.json" with {type: "json"};
import {createEvent, fakeApi, strictEmitter} from "../fake-api.ts";
import type {RuntimeSettings} from "../settings.ts";
import {createSingleInstance} from "./single-instance.ts";

const EVENTS = [
  "activate",
  "before-quit",
  "open-url",
  "quit",
  "ready",
  "second-instance",
  "will-quit",
  "window-all-closed",
];

export interface AppOptions {
  readonly settings: RuntimeSettings;
  /** The script or package folder given on the command line. */
  readonly program: string;
  /** Runs before `ready` is emitted, after the app has had the chance to set its paths. */
  readonly prepare: (sessionData: string) => Promise<void>;
  /** Calls `close()` on every window and returns how many there were. */
  readonly closeWindows: () => number;
}

/** Like Electron, reads package.json only when launched with its folder; a bare script gets Electron's version. */
function resolvePackage(program: string): {appPath: string; version: string} {
  const manifest = join(program, "package.json");
  return existsSync(manifest)
    ? {appPath: program, version: JSON.parse(readFileSync(manifest, "utf8")).version}
    : {appPath: dirname(program), version: rootManifest.devDependencies.electron};
}

/** Starts the app again once this process has ended. */
function startAfterExit(args: readonly string[]): void {
  const script = 'while kill -0 "$0" 2>/dev/null; do sleep 0.05; done; exec "$@"';
  spawn("sh", ["-c", script, String(process.pid), process.execPath, ...args], {stdio: "ignore"}).unref();
}

/**
 * Electron's `app` and its lifecycle:
 *
 * | trigger | events, in order |
 * |---|---|
 * | launch | the app's modules run, then `ready` |
 * | `quit()` | `before-quit`, each window's `close` and `closed`, `will-quit`, `quit`; no `window-all-closed` |
 * | a listener prevents one of those, or `beforeunload` blocks | the quit is cancelled |
 * | the last window closes outside a quit | `window-all-closed` |
 */
export function createApp({settings, program, prepare, closeWindows}: AppOptions) {
  const emitter = strictEmitter("app", EVENTS);
  const {appPath, version} = resolvePackage(resolve(program));
  const protocols: string[] = [];
  let aboutPanel: AboutPanelOptionsOptions = {};
  const paths = new Map<string, string>([
    ["home", homedir()],
    ["appData", process.env.XDG_CONFIG_HOME || join(homedir(), ".config")],
    ["temp", tmpdir()],
    ["exe", process.execPath],
  ]);
  let name = "Electron";
  let ready = false;
  let quitting = false;
  let exitCode: number | undefined;
  const relaunches: (readonly string[])[] = [];

  // Deferred so that the app's modules, which load in the same turn as this one, finish evaluating first.
  const whenReady = new Promise<void>((resolve, reject) => setImmediate(() => start().then(resolve, reject)));

  async function start(): Promise<void> {
    const sessionData = path("sessionData");
    mkdirSync(sessionData, {recursive: true});
    if (exitCode === undefined) await prepare(sessionData);
    ready = true;
    emitter.emit("ready", createEvent(), {});
    // As in Electron, an app that exits while loading still gets `ready`, and exits right after.
    if (exitCode !== undefined) setImmediate(() => process.exit(exitCode));
  }

  function path(of: string): string {
    const known = paths.get(of);
    if (known) return known;
    if (of === "userData") return join(path("appData"), name);
    if (of === "sessionData") return path("userData");
    throw new Error(`The stand-in runtime has no path for ${of}. Add it in standins/runtime.`);
  }

  const singleInstance = createSingleInstance(({argv, workingDirectory}) => {
    whenReady.then(() => emitter.emit("second-instance", createEvent(), argv, workingDirectory, {}));
  });

  function quit(): void {
    if (quitting || exitCode !== undefined) return;
    const event = createEvent();
    quitting = true;
    emitter.emit("before-quit", event);
    if (!event.defaultPrevented) {
      if (closeWindows() === 0) finish();
      return;
    }
    quitting = false;
    // Electron drains the listeners' microtasks before it clears the flag, which undoes a quit() made in one.
    queueMicrotask(() =>
      process.nextTick(() => {
        quitting = false;
      }),
    );
  }

  function finish(): void {
    const event = createEvent();
    emitter.emit("will-quit", event);
    if (event.defaultPrevented) quitting = false;
    else exit(0);
  }

  function exit(code: number): void {
    if (exitCode !== undefined) return;
    exitCode = code;
    emitter.emit("quit", createEvent(), code);
    for (const args of relaunches) startAfterExit(args);
    // Chromium exits when its debugging pipe to this process closes.
    if (ready) process.exit(code);
  }

  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);

  const app = fakeApi<App>(
    "app",
    {
      get name() {
        return name;
      },
      dock: undefined,
      isPackaged: settings.isPackaged ?? false,
      getName: () => name,
      setName: next => {
        name = next;
      },
      getVersion: () => settings.version ?? version,
      getAppPath: () => appPath,
      getPath: path,
      setPath: (of, folder) => {
        paths.set(of, folder);
      },
      isReady: () => ready,
      whenReady: () => whenReady,
      quit,
      exit: (code = 0) => exit(code),
      relaunch: ({args = process.argv.slice(1)} = {}) => {
        relaunches.push(args);
      },
      setAsDefaultProtocolClient: protocol => {
        protocols.push(protocol);
        return true;
      },
      setAboutPanelOptions: options => {
        aboutPanel = options;
      },
      requestSingleInstanceLock: () => singleInstance.request(path("userData")),
    },
    {emitter},
  );

  return {
    app,
    /** What the app registered with the OS. */
    registrations: () => ({protocols, aboutPanel}),
    activate: (hasVisibleWindows: boolean) => emitter.emit("activate", createEvent(), hasVisibleWindows),
    openUrl: (address: string) => emitter.emit("open-url", createEvent(), address),
    /** A window refused to close, which cancels a quit in progress. */
    onClosePrevented: () => {
      quitting = false;
    },
    onAllClosed: () => {
      if (quitting) finish();
      else if (emitter.listenerCount("window-all-closed") === 0) quit();
      else emitter.emit("window-all-closed");
    },
  };
}
