import {spawn} from "node:child_process";
import {existsSync} from "node:fs";
import {glob} from "node:fs/promises";
import {join} from "node:path";
import {findChromium} from "./chromium.ts";

/**
 * Everything that must hold: types, lint, the build, then the tests and the journeys through the built program.
 * With arguments, only the tests whose path holds one of them.
 */

const root = join(import.meta.dirname, "..");

/** Runs a step to its end and answers whether it went well. A quiet one shows its output only when it failed. */
function run(name: string, command: string, args: readonly string[], quiet = false): Promise<boolean> {
  const started = performance.now();
  return new Promise(resolve => {
    const child = spawn(command, args, {cwd: root, stdio: quiet ? ["ignore", "pipe", "pipe"] : "inherit"});
    const output: Buffer[] = [];
    child.stdout?.on("data", chunk => output.push(chunk));
    child.stderr?.on("data", chunk => output.push(chunk));
    const end = (isFine: boolean, detail = "") => {
      const seconds = ((performance.now() - started) / 1000).toFixed(1);
      if (!isFine) process.stdout.write(Buffer.concat(output));
      console.log(`${name}: ${isFine ? "fine" : "FAILED"}${detail} (${seconds} s)`);
      resolve(isFine);
    };
    child.on("error", error => end(false, `, ${error.message}`));
    child.on("close", code => end(code === 0));
  });
}

const build = () => run("Build", "node", ["scripts/build.ts"], true);
const tests = (paths: readonly string[] = []) => run("Tests", "vitest", ["run", ...paths]);

/** Screens and journeys are tested in a browser. Where nobody has to be asked for it, it is installed. */
async function prepareBrowser(): Promise<boolean> {
  try {
    findChromium();
    return true;
  } catch (error) {
    const install = "apt-get update && apt-get install --yes --no-install-recommends chromium";
    if (process.getuid?.() === 0 && existsSync("/usr/bin/apt-get"))
      return run("Installation of Chromium", "sh", ["-c", install], true);
    console.error(error instanceof Error ? error.message : error);
    return false;
  }
}

async function checkSome(paths: readonly string[]): Promise<boolean> {
  const journeys = await Array.fromAsync(glob("e2e/*.test.ts", {cwd: root}));
  const needsProgram = journeys.some(file => paths.some(path => file.includes(path)));
  return (!needsProgram || (await build())) && (await tests(paths));
}

async function checkEverything(): Promise<boolean> {
  const steps = await Promise.all([
    run("Types of the shell", "tsc", ["-p", "tsconfig.json"], true),
    run("Types of the interface", "tsc", ["-p", "src/tsconfig.json"], true),
    run("Lint", "biome", ["check", "--error-on-warnings", "."], true),
    build(),
  ]);
  return steps.every(Boolean) && (await tests());
}

const paths = process.argv.slice(2);
const isFine = (await prepareBrowser()) && (await (paths.length > 0 ? checkSome(paths) : checkEverything()));
process.exitCode = isFine ? 0 : 1;
