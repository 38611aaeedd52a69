import {existsSync, mkdirSync, readFileSync} from "node:fs";
import {homedir, tmpdir} from "node:os";
import {dirname, join, resolve} from "node:path";
import type {App} from "electron";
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
  /** Runs when the folders are settled, right before the program hears that the runtime is ready. */
  readonly onReady: (sessionData: string) => void;
  /** Asks every window to close, each in its own way, and answers how many there were. */
  readonly closeWindows: () => number;
}

/** The folder of the program's package file: what a development start runs. */
function packageFolder(program: string): string {
  const folder = dirname(program);
  if (existsSync(join(program, "package.json"))) return program;
  return existsSync(join(folder, "package.json")) || folder === program ? folder : packageFolder(folder);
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
export function createApp({settings, onReady, closeWindows}: AppOptions) {
  const emitter = emitterOf("app", EVENTS);
  const appPath = packageFolder(resolve(process.argv[1] ?? "."));
  const paths = new Map<string, string>([
    ["home", homedir()],
    ["appData", process.env.XDG_CONFIG_HOME || join(homedir(), ".config")],
    ["temp", tmpdir()],
    ["exe", process.execPath],
  ]);
  let name = "Electron";
  let ready = false;
  let quitting = false;
  let ended = false;

  const whenReady = new Promise<void>(done => {
    // The program's modules finish first: they are all loaded within the turn that loads this one.
    setImmediate(() => {
      if (ended) return;
      const sessionData = path("sessionData");
      mkdirSync(sessionData, {recursive: true});
      ready = true;
      onReady(sessionData);
      emitter.emit("ready", preventable(), {});
      done();
    });
  });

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
    if (quitting || ended) return;
    const stay = preventable();
    quitting = true;
    emitter.emit("before-quit", stay);
    if (stay.defaultPrevented) quitting = false;
    else if (closeWindows() === 0) finish();
  }

  function finish(): void {
    const stay = preventable();
    emitter.emit("will-quit", stay);
    if (stay.defaultPrevented) quitting = false;
    else exit(0);
  }

  function exit(code: number): void {
    if (ended) return;
    ended = true;
    emitter.emit("quit", preventable(), code);
    // The browser ends with the pipe that this process holds.
    process.exit(code);
  }

  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, quit);

  const app = playing<App>(
    "app",
    {
      name,
      dock: undefined,
      isPackaged: settings.isPackaged ?? false,
      getName: () => name,
      setName: next => {
        name = next;
      },
      getVersion: () =>
        settings.version ?? JSON.parse(readFileSync(join(appPath, "package.json"), "utf8")).version,
      getAppPath: () => appPath,
      getPath: path,
      setPath: (of, folder) => {
        paths.set(of, folder);
      },
      isReady: () => ready,
      whenReady: () => whenReady,
      quit,
      exit: (code = 0) => exit(code),
      requestSingleInstanceLock: () => singleInstance.request(path("userData")),
    },
    {emitter},
  );

  return {
    app,
    emitter,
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
