/**
 * Creates one private repository in a separate process, and interrupts that just before a given step. A step is a
 * durable write, a POST to the service, or a Git command other than a query. Prints a `CreationReport`.
 */
import childProcess from "node:child_process";
import fs from "node:fs";
import {syncBuiltinESMExports} from "node:module";
import {errnoCode} from "#shared/files/errno.ts";
import {createTobbleGithubClient} from "#shell/github/client/github-client.ts";
import {createTobbleGithubDesktop} from "#shell/github/github-desktop.ts";

export type Interruption = "crash" | "cancel" | "sign-out" | "full disk";

export interface CreationTask {
  readonly serviceUrl: string;
  readonly token: string;
  readonly controlRoot: string;
  readonly brokerRoot: string;
  readonly folder: string;
  /** Differs between the folders that have been at this path. */
  readonly folderKey: string;
  /**
   * Without it the attempt runs to its end, and the report then lists the steps there are to
   * interrupt. `step` counts from 0.
   */
  readonly interrupt?: {readonly step: number; readonly how: Interruption};
}

export interface CreationReport {
  /** "created", or the error's code. */
  readonly outcome: string;
  readonly steps: readonly string[];
}

const task: CreationTask = JSON.parse(process.argv[2] ?? "");
const {serviceUrl, controlRoot, brokerRoot, folder, folderKey, interrupt} = task;
const controller = new AbortController();
const steps: string[] = [];
/**
 * `getOwnerToken` reads this variable at each call, so setting it to null signs the owner out in
 * the middle of the attempt.
 */
let token: string | null = task.token;

function step(description: string): void {
  // `push` returns the new length, so the third step compares 3 - 1 = 2. Without an interruption
  // the comparison is with undefined, and the attempt goes on.
  if (steps.push(description) - 1 !== interrupt?.step) return;
  // SIGKILL cannot be caught, so neither cleanup nor the report follows. Cancelling and signing
  // out return, and the step itself still runs. A full disk throws, so the step's call is never
  // made.
  if (interrupt.how === "crash") process.kill(process.pid, "SIGKILL");
  else if (interrupt.how === "cancel") controller.abort();
  else if (interrupt.how === "sign-out") token = null;
  else throw Object.assign(new Error("No space left on device"), {code: "ENOSPC"});
}

/** Makes each call of `owner[name]` for which `describe` returns something a step. */
function instrument(owner: object, name: string, describe: (...args: unknown[]) => string | false): void {
  const original = Reflect.get(owner, name);
  const instrumented = new Proxy(original, {
    apply(target, self, args) {
      const description = describe(...args);
      if (description) step(`${name} ${description}`);
      return Reflect.apply(target, self, args);
    },
  });
  Reflect.set(owner, name, instrumented);
}

/** Describes a path that outlives the attempt. */
function durable(path: unknown): string | false {
  // The added slash keeps out the root itself and siblings with the same beginning: for the root
  // `/w/a`, `/w/a/x` is described as "x", but `/w/ab/x` is no step.
  const root = [controlRoot, brokerRoot, folder].find(candidate => String(path).startsWith(`${candidate}/`));
  return root !== undefined && !String(path).includes("/prepare-") && String(path).replace(/.*\//, "");
}

// Node does not export the class of file handles, so an open handle is needed to reach the
// prototype that they share.
await using anyFile = await fs.promises.open(import.meta.filename);
instrument(Object.getPrototypeOf(anyFile), "writeFile", () => "to the file just opened");
instrument(fs.promises, "open", (path, flags) => flags === "wx" && durable(path));
instrument(fs.promises, "mkdir", durable);
instrument(fs.promises, "rm", path => String(path).endsWith(".tmp") && durable(path));
// The destination decides, because a move from a temporary path to a lasting one is durable too.
for (const name of ["link", "rename"]) instrument(fs.promises, name, (_from, to) => durable(to));
instrument(fs, "renameSync", (_from, to) => durable(to));
instrument(childProcess, "spawn", (_program, args) => {
  // `String(args)` joins the arguments with commas, so `…,push,origin` gives "push". A command is
  // found only if another argument follows it.
  const commands = /,(init|fetch|update-ref|ls-remote|push|symbolic-ref|read-tree|--add,[^,]+),/;
  return String(args).includes(".allow=always") && (commands.exec(String(args))?.[1] ?? false);
});
instrument(
  globalThis,
  "fetch",
  (url, init) => Object(init).method === "POST" && String(url).replace(/.*\//, ""),
);
// Named imports of built-in modules, such as `rename`, keep the old functions until this call, so
// it must follow the patches.
syncBuiltinESMExports();

const client = createTobbleGithubClient({
  serviceUrl,
  getOwnerToken: () => token,
  openExternal: () => Promise.reject(new Error("The account should be connected already.")),
});
const desktop = createTobbleGithubDesktop({
  client,
  serviceUrl,
  controlRoot,
  brokerRoot,
  folderKey: async () => folderKey,
});
const outcome = await desktop.repository
  .createPrivate(folder, "engine", {client, signal: controller.signal})
  .then(
    () => "created",
    error => errnoCode(error) ?? String(error),
  );
// Steps taken during the shutdown still count, so the report has to wait for it.
await desktop.shutdown();
console.log(JSON.stringify({outcome, steps} satisfies CreationReport));
