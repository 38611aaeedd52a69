import {spawn} from "node:child_process";
import {once} from "node:events";
import {mkdtemp, rm} from "node:fs/promises";
import {createServer} from "node:net";
import {tmpdir} from "node:os";
import {join} from "node:path";
import type {Page} from "playwright-core";
import {onTestFinished} from "vitest";
import {COMPILE_CACHE} from "#shared/processes/testing/compile-cache.ts";
import {desktopExecutable} from "#standins/runtime/executable.ts";
import {connectToProcess, type DesktopProcess, waitFor} from "#standins/runtime/remote.ts";
import {
  CERTIFICATE_VARIABLE,
  PROGRAM_VARIABLE,
  type RuntimeSettings,
  SETTINGS_VARIABLE,
} from "#standins/runtime/settings.ts";
import type {StandInService} from "#standins/service/service.ts";
import {serviceEnvironment} from "./service.ts";

const BUILT_PROGRAM = join(import.meta.dirname, "../..");

export interface DesktopOptions
  extends Pick<RuntimeSettings, "version" | "isPackaged" | "macBundle" | "isWayland" | "storePhrase"> {
  /** The package folder to run instead of the built app. */
  readonly program?: string;
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** Reuses the home folder of an earlier launch. Defaults to a fresh one. */
  readonly home?: string;
  readonly serviceCertificate?: {readonly file: string; readonly spkiDigest: string};
}

export interface Desktop extends DesktopProcess {
  readonly home: string;
  /** The combined stdout and stderr. */
  output(): string;
  /** Launches a second instance and waits for it to exit. */
  launchAgain(...args: string[]): Promise<void>;
  /** Waits for the process of the n-th account window, counting from 0. */
  accountWindow(which?: number): Promise<DesktopProcess>;
  /** Waits for the app to start again on its own. */
  relaunched(): Promise<DesktopProcess>;
  /** Resolves with the exit code. */
  waitForExit(): Promise<number | null>;
  /** Simulates a crash with SIGKILL. */
  kill(): Promise<void>;
}

/** Launches the desktop app and kills it when the test ends. */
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
    macBundle: options.macBundle,
    storePhrase: options.storePhrase,
    isWayland: options.isWayland,
    controlSocket,
  };
  const env = {
    ...process.env,
    HOME: home,
    XDG_CONFIG_HOME: "",
    NODE_OPTIONS: "",
    NODE_COMPILE_CACHE: COMPILE_CACHE,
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
        // Its own process group, so that one signal reaches all its descendants.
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
        // The group has already exited.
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
  const otherProcess = (what: string, which = 0) =>
    waitFor(what, () => processes.filter(process => process !== main)[which]);
  return Object.assign(main, {
    home,
    output: () => output,
    launchAgain: async (...more: string[]) => {
      await once(start(more), "exit");
    },
    accountWindow: (which?: number) => otherProcess("account window", which),
    relaunched: () => otherProcess("the app to start again"),
    waitForExit: () => exited,
    kill: async () => {
      child.kill("SIGKILL");
      await exited;
    },
  });
}

/** Launches the desktop app against a service, with a key store that can hold its token. */
export const launchDesktopFor = (service: StandInService, options: DesktopOptions = {}): Promise<Desktop> =>
  launchDesktop({
    storePhrase: "a key store of this test",
    serviceCertificate: service.certificate(),
    env: serviceEnvironment(service),
    ...options,
  });

/** Requests a magic link in the first window and opens it as a deep link. */
export async function signInDesktop(service: StandInService, desktop: Desktop, email: string): Promise<Page> {
  const page = await desktop.window();
  await page.getByLabel("Email address").fill(email);
  await page.getByRole("button", {name: "Continue with email"}).click();
  await page.getByRole("heading", {name: "Check your inbox."}).waitFor();
  await desktop.launchAgain(service.outbox.at(-1)?.link ?? "");
  return page;
}
