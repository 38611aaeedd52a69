import {type ChildProcess, spawn} from "node:child_process";
import {join} from "node:path";

/**
 * Everything that must hold: types, lint, the builds, then the tests and the journeys through the built
 * program. With arguments, only the tests whose path holds one of them.
 */

const root = join(import.meta.dirname, "..");
const running = new Set<ChildProcess>();

function run(name: string, command: string, args: readonly string[], quiet = true): Promise<void> {
  const started = performance.now();
  return new Promise((resolve, reject) => {
    const child = spawn(command, args, {cwd: root, stdio: quiet ? ["ignore", "pipe", "pipe"] : "inherit"});
    running.add(child);
    const output: Buffer[] = [];
    child.stdout?.on("data", chunk => output.push(chunk));
    child.stderr?.on("data", chunk => output.push(chunk));
    child.on("error", reject);
    child.on("close", code => {
      running.delete(child);
      const seconds = ((performance.now() - started) / 1000).toFixed(1);
      if (code === 0) {
        console.log(`${name}: fine (${seconds} s)`);
        resolve();
      } else {
        process.stdout.write(Buffer.concat(output));
        reject(new Error(`${name} failed after ${seconds} s.`));
      }
    });
  });
}

const paths = process.argv.slice(2);
try {
  const build = () => run("Build", "node", ["scripts/build.ts"]);
  if (paths.length > 0) {
    if (paths.some(path => path.startsWith("e2e"))) await build();
    await run("Tests", "vitest", ["run", ...paths], false);
  } else {
    await Promise.all([
      run("Types of the shell", "tsc", ["-p", "tsconfig.json"]),
      run("Types of the interface", "tsc", ["-p", "src/tsconfig.json"]),
      run("Lint", "biome", ["check", "--error-on-warnings", "."]),
      build(),
    ]);
    await run("Tests", "vitest", ["run", "--project", "node", "--project", "page"], false);
    await run("Journeys", "vitest", ["run", "--project", "journeys"], false);
  }
} catch (error) {
  for (const child of running) child.kill();
  console.error(`\n${error instanceof Error ? error.message : error}`);
  process.exitCode = 1;
}
