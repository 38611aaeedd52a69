import {existsSync, mkdirSync, readFileSync} from "node:fs";
import {homedir, tmpdir} from "node:os";
import {dirname, join, resolve} from "node:path";
import type {AboutPanelOptionsOptions, App} from "electron";
import rootManifest from "#package.json" with {type: "json"};
import {emitterOf, playing, preventable} from "./playing.ts";
import type {RuntimeSettings} from "./settings.ts";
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
  /** The file or folder that was started. */
  readonly program: string;
  /** Prepares the runtime once the folders are settled; then the program hears that it is ready. */
  readonly prepare: (sessionData: string) => Promise<void>;
  /** Asks every window to close, each in its own way, and answers how many there were. */
  readonly closeWindows: () => number;
}

/** Like Electron, reads package.json only when launched with its folder; a bare script gets Electron's version. */
function resolvePackage(program: string): {appPath: string; version: string} {
  const manifest = join(program, "package.json");
  return existsSync(manifest)
    ? {appPath: program, version: JSON.parse(readFileSync(manifest, "utf8")).version}
    : {appPath: dirname(program), version: rootManifest.devDependencies.electron};
}

/**
 * The program's life:
 *
 * | what happens | what the program hears, in order |
 * |---|---|
 * | start | its modules run, then `ready` |
 * | `quit()` | `before-quit`, each window's `close` and `closed`, `will-quit`, `quit`; no `window-all-closed` |
 * | a listener prevents one of the first, or a page stays | the quit is given up |
 * | the last window closes by itself | `window-all-closed` |
 */
export function createApp({settings, program, prepare, closeWindows}: AppOptions) {
  const emitter = emitterOf("app", EVENTS);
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

  // The program's modules finish first: they are all loaded within the turn that loads this one.
  const whenReady = new Promise<void>((resolve, reject) => setImmediate(() => start().then(resolve, reject)));

  async function start(): Promise<void> {
    const sessionData = path("sessionData");
    mkdirSync(sessionData, {recursive: true});
    if (exitCode === undefined) await prepare(sessionData);
    ready = true;
    emitter.emit("ready", preventable(), {});
    // A program that gives up while it loads is still told, and ends right after.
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
    whenReady.then(() => emitter.emit("second-instance", preventable(), argv, workingDirectory, {}));
  });

  function quit(): void {
    if (quitting || exitCode !== undefined) return;
    const stay = preventable();
    quitting = true;
    emitter.emit("before-quit", stay);
    if (!stay.defaultPrevented) {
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
    const stay = preventable();
    emitter.emit("will-quit", stay);
    if (stay.defaultPrevented) quitting = false;
    else exit(0);
  }

  function exit(code: number): void {
    if (exitCode !== undefined) return;
    exitCode = code;
    emitter.emit("quit", preventable(), code);
    // The browser ends with the pipe that this process holds.
    if (ready) process.exit(code);
  }

  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);

  const app = playing<App>(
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
    /** What the program told the system about itself. */
    registrations: () => ({protocols, aboutPanel}),
    activate: (hasVisibleWindows: boolean) => emitter.emit("activate", preventable(), hasVisibleWindows),
    openUrl: (address: string) => emitter.emit("open-url", preventable(), address),
    /** A window stayed although a quit asked it to close. */
    onStay: () => {
      quitting = false;
    },
    onAllClosed: () => {
      if (quitting) finish();
      else if (emitter.listenerCount("window-all-closed") === 0) quit();
      else emitter.emit("window-all-closed");
    },
  };
}
