import {spawn} from "node:child_process";
import {once} from "node:events";
import {mkdtemp, rm} from "node:fs/promises";
import {createServer} from "node:net";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {onTestFinished} from "vitest";
import {desktopExecutable} from "#standins/runtime/executable.ts";
import {connectToProcess, type DesktopProcess, waitFor} from "#standins/runtime/remote.ts";
import {
  CERTIFICATE_VARIABLE,
  PROGRAM_VARIABLE,
  type RuntimeSettings,
  SETTINGS_VARIABLE,
} from "#standins/runtime/settings.ts";

const BUILT_PROGRAM = join(import.meta.dirname, "../..");

export interface DesktopOptions
  extends Pick<RuntimeSettings, "version" | "isPackaged" | "isWayland" | "storePhrase"> {
  /** The package folder to run instead of the built app. */
  readonly program?: string;
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** The user's home folder, to start again with what an earlier run left there. Otherwise a fresh one. */
  readonly home?: string;
  readonly serviceCertificate?: {readonly file: string; readonly spkiDigest: string};
}

export interface Desktop extends DesktopProcess {
  readonly home: string;
  /** What the program wrote to its standard streams. */
  output(): string;
  /** Starts the program again beside itself, as a second click on its icon does, until that launch ended. */
  launchAgain(...args: string[]): Promise<void>;
  /** The process of the n-th extra account window (from 0), once it runs. */
  accountWindow(which?: number): Promise<DesktopProcess>;
  /** Waits until the program ended by itself, and answers its exit code. */
  waitForExit(): Promise<number | null>;
  /** Ends the program at once, as a crash would. */
  kill(): Promise<void>;
}

/** Starts the desktop program for one test, which ends with that test. */
export async function launchDesktop(options: DesktopOptions = {}): Promise<Desktop> {
  const folder = await mkdtemp(join(tmpdir(), "lumora-desktop-"));
  const {program = BUILT_PROGRAM, args = [], home = folder, serviceCertificate} = options;
  const processes: DesktopProcess[] = [];
  const controlSocket = join(folder, "control");
  const server = createServer(socket => {
    connectToProcess(socket).then(process => processes.push(process));
  });
  await once(server.listen(controlSocket), "listening");

  const settings: RuntimeSettings = {
    version: options.version,
    isPackaged: options.isPackaged,
    storePhrase: options.storePhrase,
    isWayland: options.isWayland,
    controlSocket,
  };
  const env = {
    ...process.env,
    HOME: home,
    XDG_CONFIG_HOME: "",
    NODE_OPTIONS: "",
    [SETTINGS_VARIABLE]: JSON.stringify(settings),
    [CERTIFICATE_VARIABLE]: serviceCertificate?.file ?? "",
    [PROGRAM_VARIABLE]: options.isPackaged ? program : "",
    ...options.env,
  };
  const switches = serviceCertificate
    ? [`--ignore-certificate-errors-spki-list=${serviceCertificate.spkiDigest}`]
    : [];
  const groups: number[] = [];
  const start = (more: readonly string[]) => {
    const child = spawn(
      desktopExecutable(process.execPath),
      [...(options.isPackaged ? [] : [program]), ...switches, ...more],
      {
        env,
        stdio: ["ignore", "pipe", "pipe"],
        // The leader of a group of its own, so that one signal reaches all that it starts.
        detached: true,
      },
    );
    if (child.pid) groups.push(child.pid);
    return child;
  };

  const child = start(args);
  const exited = once(child, "exit").then(([code]: (number | null)[]) => code ?? null);
  let output = "";
  for (const stream of [child.stdout, child.stderr])
    stream.on("data", text => {
      output += text;
    });

  onTestFinished(async () => {
    for (const group of groups)
      try {
        process.kill(-group, "SIGKILL");
      } catch {
        // All of it ended before.
      }
    await exited;
    server.close();
    await rm(folder, {recursive: true, force: true, maxRetries: 10});
  });

  const main = await Promise.race([
    waitFor("the app to connect", () => processes.find(({pid}) => pid === child.pid)),
    exited.then(code => {
      throw new Error(`The desktop program ended with code ${code} before it was ready.\n${output}`);
    }),
  ]);
  return Object.assign(main, {
    home,
    output: () => output,
    launchAgain: async (...more: string[]) => {
      await once(start(more), "exit");
    },
    accountWindow: (which = 0) =>
      waitFor("account window", () => processes.filter(process => process !== main)[which]),
    waitForExit: () => exited,
    kill: async () => {
      child.kill("SIGKILL");
      await exited;
    },
  });
}
