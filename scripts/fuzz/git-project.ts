/**
 * Fuzzes the import of project snapshots against Git. Each mutant must either be rejected with a known error
 * or match what Git reads, in bounded time and memory.
 *
 *   npm run fuzz -- git-project [--seed 1] [--runs 5000]
 */
import {execFileSync} from "node:child_process";
import {mkdtempSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {parseArgs} from "node:util";
import {deflateSync} from "node:zlib";
import {GitProjectError, importGitProjectBundle} from "#shared/git-project/git-project.ts";
import {
  blob,
  bundleOf,
  commit,
  idOf,
  packOf,
  sealed,
  type TestObject,
  tree,
} from "#shared/git-project/testing/bundles.ts";
import {mutateBytes} from "./support/mutate-bytes.ts";
import {createRandom, type Random} from "./support/random.ts";

const {values} = parseArgs({
  options: {seed: {type: "string", default: "1"}, runs: {type: "string", default: "5000"}},
});
const SEED = Number(values.seed);
const RUNS = Number(values.runs);

const LIMITS = {files: 50, fileBytes: 4096, totalBytes: 65_536, bundleBytes: 1_000_000};
/** Limits per run. Without bounds, the largest bombs would take seconds and gigabytes. */
const MAX_MS = 5000;
const MAX_MEMORY_BYTES = 400_000_000;

const BOMB = deflateSync(Buffer.alloc(200_000_000));
const NAMES = [
  "a",
  "b",
  "A",
  "a.b",
  "a-b",
  "z",
  "src",
  "Src",
  "run.sh",
  "caf\u00e9",
  "cafe\u0301",
  "\u{1F600}",
  "\uFF21",
];
const HOSTILE_NAMES = [
  "",
  ".",
  "..",
  "a/b",
  ".git",
  ".GIT",
  "git~1",
  ".env",
  "con",
  "a.",
  "a:b",
  "a\\b",
  "a\nb",
  "\u200b",
  "\ud800",
];
const MODES = ["100644", "100755", "40000"];
const HOSTILE_MODES = ["120000", "160000", "040000", "100664", "0", ""];

/** Generates a tree and its contents. The root tree comes last. */
function project(random: Random, depth = 0): TestObject[] {
  const objects: TestObject[] = [];
  const names = new Set(Array.from({length: random.number(6)}, () => random.pick(NAMES)));
  const entries = Array.from(names, name => {
    const isFolder = depth < 3 && random.oneIn(3);
    const inner = isFolder ? project(random, depth + 1) : [blob("x".repeat(random.number(40)))];
    objects.push(...inner);
    const object = inner.at(-1) ?? blob("");
    const mode = isFolder ? "40000" : random.pick(["100644", "100755"]);
    const hostile = random.oneIn(60);
    return [
      random.oneIn(60) ? random.pick([...HOSTILE_MODES, ...MODES]) : mode,
      hostile ? random.pick(HOSTILE_NAMES) : name,
      object,
    ] as const;
  });
  // Git orders folders as if their names ended in a slash.
  const key = ([mode, name]: (typeof entries)[number]) => Buffer.from(mode === "40000" ? `${name}/` : name);
  if (!random.oneIn(30)) entries.sort((a, b) => Buffer.compare(key(a), key(b)));
  return [...objects, tree(...entries)];
}

function mutateObject(random: Random, object: TestObject): TestObject {
  const {content} = object;
  const compressed = deflateSync(content);
  return random.pick<() => TestObject>([
    () => ({...object, declared: Math.max(0, content.length + random.pick([-1, 1, 4096, 2 ** 31, 2 ** 52]))}),
    () => ({...object, compressed: BOMB}),
    () => ({...object, compressed: BOMB, declared: random.pick([4096, 65_536, 2 ** 24])}),
    () => ({...object, compressed: compressed.subarray(0, random.number(compressed.length))}),
    () => ({...object, compressed: mutateBytes(random, compressed)}),
    () => ({...object, content: mutateBytes(random, content)}),
    () => ({
      ...object,
      type: random.pick(["commit", "tree", "blob", "tag", "offset-delta", "reference-delta"]),
    }),
  ])();
}

function mutatedBundle(random: Random): Buffer {
  const folders = project(random);
  const root = folders.at(-1) ?? tree();
  const head = commit(root);
  let objects = [head, ...new Map(folders.map(object => [idOf(object), object])).values()];
  if (random.oneIn(8)) objects.push(random.pick([...objects, blob("stray"), commit(tree())]));
  if (random.oneIn(20)) objects.splice(random.number(objects.length), 1);
  if (random.oneIn(3)) objects = objects.toSorted(() => random.number(3) - 1);
  if (random.oneIn(3)) {
    const index = random.number(objects.length);
    objects = objects.with(index, mutateObject(random, objects[index] ?? head));
  }
  const count = random.oneIn(30)
    ? random.pick([0, 1, objects.length - 1, objects.length + 1, 2 ** 32 - 1])
    : undefined;
  const pack = packOf(objects, {count, stray: random.oneIn(30) ? "stray" : ""});
  const body = random.oneIn(10) ? mutateBytes(random, pack.subarray(0, -20)) : pack.subarray(0, -20);
  const bundle = bundleOf(idOf(head), sealed(body));
  return random.oneIn(10) ? mutateBytes(random, bundle) : bundle;
}

/** The oracle: the bundle's files according to Git. */
function filesByGit(folder: string, bundle: Uint8Array, head: string): readonly string[] {
  const file = join(folder, "mutant.bundle");
  const repository = join(folder, "mutant.git");
  writeFileSync(file, bundle);
  rmSync(repository, {recursive: true, force: true});
  execFileSync("git", ["init", "--quiet", "--bare", "--template=", repository]);
  const git = (...args: readonly string[]) =>
    execFileSync("git", ["-C", repository, ...args], {encoding: "utf8"});
  git("bundle", "unbundle", file);
  return git("ls-tree", "-r", "-l", "-z", head).split("\0").filter(Boolean);
}

const folder = mkdtempSync(join(tmpdir(), "lumora-fuzz-"));
const outcomes = new Map<string, number>();
let slowest = 0;
let peak = 0;
try {
  for (let run = 0; run < RUNS; run++) {
    const bundle = mutatedBundle(createRandom(SEED * 1_000_003 + run));
    const start = performance.now();
    let outcome = "accepted";
    try {
      const options = {limits: LIMITS, timeoutMs: MAX_MS, tempDirectory: folder};
      const {commit: head, files} = await importGitProjectBundle(bundle, options);
      const listed = files.map(
        ({mode, oid, size, path}) => `${mode} blob ${oid} ${`${size}`.padStart(7)}\t${path}`,
      );
      const expected = filesByGit(folder, bundle, head);
      if (JSON.stringify(listed) !== JSON.stringify(expected)) throw new Error("Git lists different files.");
    } catch (error) {
      if (!(error instanceof GitProjectError) || error.code === "timeout") {
        writeFileSync(join(tmpdir(), `mutant-${SEED}-${run}.bundle`), bundle);
        console.error(`Run ${run} of seed ${SEED} failed; its bundle is kept in ${tmpdir()}.`);
        throw error;
      }
      outcome = `${error.code}: ${error.message}`;
    }
    outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
    slowest = Math.max(slowest, performance.now() - start);
    peak = Math.max(peak, process.memoryUsage.rss());
  }
} finally {
  rmSync(folder, {recursive: true, force: true});
}
for (const [outcome, count] of [...outcomes].sort(([, a], [, b]) => b - a))
  console.log(`${String(count).padStart(6)}  ${outcome}`);
console.log(`slowest run ${slowest.toFixed(0)} ms, peak memory ${(peak / 1e6).toFixed(0)} MB`);
if (peak > MAX_MEMORY_BYTES) throw new Error("A mutant took too much memory.");
