/**
 * Times a complete export against plain Git and sha256sum.
 *
 *   npm run bench -- complete-export [--scale 0.1] [--folder /tmp/x]
 *
 * At scale 1 the repository has 50,000 files, 5,000 commits and about 1 GB. `--folder` keeps it for the next
 * run.
 */
import {execFile, execFileSync, spawn} from "node:child_process";
import {once} from "node:events";
import {existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {parseArgs, promisify} from "node:util";
import {build} from "vite";
import {shellFile} from "../build.ts";

const {values} = parseArgs({
  options: {
    scale: {type: "string", default: "1"},
    folder: {type: "string"},
  },
});
const FILES = 50_000;
const COMMITS = 5_000;
const LARGE_FILES = 500;
const LARGE_BYTES = 1_000_000;
const EDITS_IN_COMMIT = 4;

/** A linear congruential generator, so that every run builds the same repository. */
function seededRandom(seed: number): (below: number) => number {
  let state = seed;
  return below => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return Math.floor((state / 2 ** 32) * below);
  };
}

const WORDS = Array.from({length: 4000}, (_, index) => {
  const next = seededRandom(index);
  return Array.from({length: 2 + next(9)}, () => String.fromCharCode(97 + next(26))).join("");
});

/** Source-like text of a few hundred bytes to about 20 KB, 10 KB on average. */
function textFile(seed: number): string[] {
  const next = seededRandom(seed);
  const lines = 5 + next(360);
  return Array.from({length: lines}, () =>
    Array.from({length: 8}, () => WORDS[next(next(4000) + 1)]).join(" "),
  );
}

function largeFile(seed: number): Buffer {
  const next = seededRandom(seed);
  const bytes = Buffer.allocUnsafe(LARGE_BYTES);
  for (let at = 0; at < bytes.length; at += 4) bytes.writeUInt32LE(next(2 ** 32), at);
  return bytes;
}

async function buildRepository(path: string, scale: number): Promise<void> {
  mkdirSync(path);
  execFileSync("git", ["init", "--quiet", "--initial-branch=main", path]);
  const git = spawn("git", ["-C", path, "fast-import", "--quiet"], {stdio: ["pipe", "inherit", "inherit"]});
  const write = async (data: string | Buffer) => {
    if (!git.stdin.write(data)) await once(git.stdin, "drain");
  };
  const data = async (content: Buffer) => {
    await write(`data ${content.length}\n`);
    await write(content);
    await write("\n");
  };
  const texts = Math.round((FILES - LARGE_FILES) * scale);
  /** Twelve files per folder. */
  const name = (index: number) => {
    const module = Math.floor(index / 12);
    return `packages/area-${module % 60}/module-${module}/file-${index}.ts`;
  };
  const commit = (index: number) =>
    write(
      `commit refs/heads/main\ncommitter Ada <ada@lumora.invalid> ${1_600_000_000 + index * 600} +0000\ndata 6\nchange\n`,
    );
  await commit(0);
  for (let index = 0; index < texts; index++) {
    await write(`M 100644 inline ${name(index)}\n`);
    await data(Buffer.from(textFile(index).join("\n")));
  }
  for (let index = 0; index < LARGE_FILES * scale; index++) {
    await write(`M 100644 inline assets/image-${index}.bin\n`);
    await data(largeFile(index));
  }
  const next = seededRandom(7);
  for (let index = 1; index < COMMITS * scale; index++) {
    await commit(index);
    for (let edit = 0; edit < EDITS_IN_COMMIT; edit++) {
      const file = next(texts);
      const lines = textFile(file);
      lines[next(lines.length)] = `edited in ${index}`;
      await write(`M 100644 inline ${name(file)}\n`);
      await data(Buffer.from(lines.join("\n")));
    }
  }
  git.stdin.end("done\n");
  await once(git, "close");
  execFileSync("git", ["-C", path, "repack", "-adq"]);
  execFileSync("git", ["-C", path, "reset", "--quiet", "--hard"]);
}

async function timed(what: string, action: () => Promise<unknown>): Promise<number> {
  const start = performance.now();
  await action();
  const seconds = (performance.now() - start) / 1000;
  console.log(`  ${what.padEnd(38)} ${seconds.toFixed(2).padStart(7)} s`);
  return seconds;
}

const run = promisify(execFile);
const quiet = {maxBuffer: 2 ** 30};

async function runBaseline(repository: string, folder: string): Promise<number> {
  const mirror = join(folder, "mirror.git");
  const bundle = join(folder, "all.bundle");
  const hashes = "git ls-files -z | xargs -0 sha256sum";
  return (
    (await timed("git clone --mirror", () =>
      run("git", ["clone", "--quiet", "--mirror", repository, mirror]),
    )) +
    (await timed("git bundle create --all", () =>
      run("git", ["-C", repository, "bundle", "create", "--quiet", bundle, "--all"]),
    )) +
    (await timed("sha256sum of every file", () => run("sh", ["-c", hashes], {...quiet, cwd: repository})))
  );
}

/** Samples the peak anonymous memory of the Git child processes. Linux only. */
function watchGitMemory(parent: number): {stop(): number} {
  let peak = 0;
  const timer = setInterval(() => {
    if (!existsSync("/proc/self/status")) return;
    let now = 0;
    for (const pid of readdirSync("/proc").filter(name => /^\d+$/.test(name))) {
      try {
        const status = readFileSync(`/proc/${pid}/status`, "utf8");
        if (Number(/^PPid:\s+(\d+)/m.exec(status)?.[1]) !== parent) continue;
        now += Number(/^RssAnon:\s+(\d+)/m.exec(status)?.[1] ?? 0) * 1024;
      } catch {
        // The process has exited.
      }
    }
    peak = Math.max(peak, now);
  }, 200);
  return {
    stop() {
      clearInterval(timer);
      return peak;
    },
  };
}

/** Bundles the export as it is shipped. */
async function buildExport(folder: string): Promise<string> {
  const program = "export-thread-program";
  await build(shellFile("scripts/benchmarks/support/complete-export-run.ts", folder, "run.js", "es"));
  await build(shellFile(`shell/complete-export/${program}.ts`, folder, `${program}.js`, "es"));
  writeFileSync(join(folder, "package.json"), '{"type": "module"}');
  return join(folder, "run.js");
}

async function runExport(program: string, repository: string, output: string): Promise<void> {
  const child = spawn(process.execPath, [program, repository, output], {stdio: "inherit"});
  const memory = watchGitMemory(child.pid ?? 0);
  const [code] = await once(child, "close");
  console.log(`  peak memory of Git                     ${(memory.stop() / 1e6).toFixed(0).padStart(7)} MB`);
  if (code !== 0) throw new Error("The export failed.");
}

async function main(): Promise<void> {
  const scale = Number(values.scale);
  const folder = values.folder ?? mkdtempSync(join(tmpdir(), "lumora-benchmark-"));
  const repository = join(folder, `repository-${scale}`);
  const output = mkdtempSync(join(tmpdir(), "lumora-benchmark-output-"));
  try {
    if (!existsSync(repository)) {
      console.log("Building the repository…");
      await buildRepository(repository, scale);
    }
    const count = (args: string[]) =>
      execFileSync("git", ["-C", repository, ...args], quiet)
        .toString()
        .trim();
    console.log(
      `${count(["ls-files"]).split("\n").length} files, ${count(["rev-list", "--count", "HEAD"])} commits, ` +
        `${execFileSync("du", ["-sh", repository]).toString().split("\t")[0]} on disk`,
    );
    // Warm the page cache so that all measurements start equal.
    await run(
      "sh",
      ["-c", "git ls-files -z | xargs -0 cat > /dev/null; cat .git/objects/pack/*.pack > /dev/null"],
      {
        cwd: repository,
      },
    );
    const program = await buildExport(join(output, "built"));
    const plain = await runBaseline(repository, output);
    const whole = await timed("complete export", () => runExport(program, repository, join(output, "copy")));
    console.log(
      `  plain tools ${plain.toFixed(2)} s, export ${whole.toFixed(2)} s: ${(whole / plain).toFixed(2)} times`,
    );
  } finally {
    rmSync(output, {recursive: true, force: true});
    if (values.folder === undefined) rmSync(folder, {recursive: true, force: true});
  }
}

await main();
