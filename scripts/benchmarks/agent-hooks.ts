/**
 * Times the hooks that run when an agent's session starts and when its turn ends, which must take under half a second.
 *
 *   npm run bench -- agent-hooks [--runs 20]
 */
import {existsSync, mkdirSync, rmSync, symlinkSync} from "node:fs";
import {join} from "node:path";
import {setTimeout as sleep} from "node:timers/promises";
import {parseArgs} from "node:util";
import {runProcess} from "#shared/processes/run-process.ts";
import {shellQuote} from "#shared/text/shell-quote.ts";
import {createGitWorkshop} from "#shell/git/testing/repositories.ts";
import {installLauncher} from "#shell/tobble/launcher/launcher.ts";
import {desktopExecutable} from "#standins/runtime/executable.ts";
import {executableIn, resourcesIn} from "#standins/runtime/macos/bundle.ts";

const LIMIT_MS = 500;
const {values} = parseArgs({options: {runs: {type: "string", default: "20"}}});

const workshop = createGitWorkshop();
const {folder, home} = workshop;
const bundle = join(folder, "Lumora.app");
mkdirSync(join(bundle, "Contents/MacOS"), {recursive: true});
mkdirSync(resourcesIn(bundle));
symlinkSync(desktopExecutable(process.execPath), executableIn(bundle));
symlinkSync(join(import.meta.dirname, "../../dist/tobble"), join(resourcesIn(bundle), "tobble"));
const {launcher} = await installLauncher({
  home,
  packaged: true,
  execPath: executableIn(bundle),
  resourcesPath: resourcesIn(bundle),
  knownFolders: [],
});
// Without an origin, the publishing that the hook starts contacts nobody.
const checkout = workshop.repository("checkout", {"a.txt": "a"});
checkout.git("config", "tobble.project", "room_a");

const state = join(checkout.path, ".git/tobble");

async function timeCommand(command: string): Promise<number> {
  const start = performance.now();
  const {code} = await runProcess("/bin/sh", ["-c", command], {
    cwd: checkout.path,
    env: {PATH: process.env.PATH, HOME: home},
    input: JSON.stringify({session_id: "benchmark", cwd: checkout.path}),
    stdout: {},
    timeoutMs: 60_000,
  });
  if (code !== 0) throw new Error(`${command} exited with ${code}.`);
  return performance.now() - start;
}

/** Resolves when the run that a hook has started is over, so that it does not slow down the next one. */
async function publishingEnded(): Promise<void> {
  while (!existsSync(join(state, "result")) || existsSync(join(state, "lock"))) await sleep(20);
  rmSync(state, {recursive: true});
}

/** Returns the median in milliseconds. */
async function measure(name: string, command: string): Promise<number> {
  const times: number[] = [];
  for (let run = 0; run < Number(values.runs); run++) {
    times.push(await timeCommand(command));
    if (name === "stop") await publishingEnded();
  }
  times.sort((a, b) => a - b);
  const median = times[Math.floor(times.length / 2)] ?? Number.NaN;
  console.log(`${name.padEnd(14)} median ${median.toFixed(0)} ms, longest ${times.at(-1)?.toFixed(0)} ms`);
  return median;
}

await measure("bare runtime", `${shellQuote(process.execPath)} --eval 0`);
for (const event of ["session-start", "stop"])
  if (!((await measure(event, `${shellQuote(launcher)} hook ${event} claude`)) < LIMIT_MS))
    process.exitCode = 1;
workshop.remove();
