/**
 * Fuzzes the validation of transfer archives against Git and the file system. Each mutant must either be
 * rejected with a known error or agree with both, in bounded time and memory.
 *
 *   npm run fuzz -- repository-transfer [--seed 1] [--runs 5000]
 */
import {mkdtempSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {isDeepStrictEqual, parseArgs} from "node:util";
import {
  RepositoryTransferError,
  validateRepositoryTransferV2,
} from "#shared/repository-transfer/repository-transfer.ts";
import {validateLinkGraph} from "#shared/repository-transfer/symlink-graph.ts";
import {
  createTestArchive,
  indexFile,
  type TestArchive,
  type TestIndexEntry,
  withChecksum,
} from "#shared/repository-transfer/testing/archives.ts";
import {type PathKind, pathRegistry} from "#shared/repository-transfer/transfer-paths.ts";
import {runToCompletion} from "#shared/time-slicing.ts";
import {mutateBytes} from "./support/mutate-bytes.ts";
import {createRandom, type Random} from "./support/random.ts";
import {findContradiction, linksStayInside, pathsCollide} from "./support/transfer-oracles.ts";

const {values} = parseArgs({
  options: {seed: {type: "string", default: "1"}, runs: {type: "string", default: "5000"}},
});
const SEED = Number(values.seed);
const RUNS = Number(values.runs);
const MAX_MS = 5000;
const MAX_MEMORY_BYTES = 400_000_000;

const NAMES = [
  "a",
  "b",
  "A",
  "a.b",
  "a-b",
  "docs",
  "Docs",
  "link",
  "caf\u00e9",
  "cafe\u0301",
  "\u{1F600}",
  "\uFF21",
];
const HOSTILE_NAMES = ["", ".", "..", "a/b", ".git", ".GIT", "git~1", "con", "a.", "a:b", "a\nb", "\u200b"];
const TARGETS = ["a", "../a", "docs/a", "b/../a", ".", "a/b/c", "../docs/../a", "link", "Docs/link"];
const HOSTILE_TARGETS = ["..", "../..", "../../a", "/a", "a\\b", "", ".git/config", "a/.."];
const CONTENTS = ["", "x", "text\n", "version https://git-lfs.github.com/spec/v1\n", "x".repeat(5000)];
const REFS = [
  "refs/heads/main",
  "refs/heads/a",
  "refs/heads/A",
  "refs/tags/v1",
  "refs/notes/x",
  "refs/heads/a/b",
];

interface Leaf {
  readonly path: string;
  readonly mode: string;
  readonly oid: string;
  readonly content: string;
}

interface Folder {
  readonly oid: string;
  readonly leaves: readonly Leaf[];
  /** Its records in the index's cache-tree extension. */
  readonly cached: Buffer;
}

function addFolder(random: Random, archive: TestArchive, path = "", depth = 0): Folder {
  const names = new Set(Array.from({length: random.number(5)}, () => random.pick(NAMES)));
  if (!random.oneIn(40)) for (const name of ["A", "Docs", "cafe\u0301"]) names.delete(name);
  if (random.oneIn(200)) names.add(random.pick(HOSTILE_NAMES));
  const folders: {name: string; folder: Folder}[] = [];
  const leaves: Leaf[] = [];
  const entries = Array.from(names, (name): [mode: string, name: string, oid: string] => {
    const below = path === "" ? name : `${path}/${name}`;
    if (depth < 3 && random.oneIn(3)) {
      const folder = addFolder(random, archive, below, depth + 1);
      folders.push({name, folder});
      leaves.push(...folder.leaves);
      return ["40000", name, folder.oid];
    }
    const isLink = random.oneIn(4);
    const content = isLink
      ? random.pick(random.oneIn(60) ? HOSTILE_TARGETS : TARGETS)
      : random.pick(random.oneIn(200) ? CONTENTS : CONTENTS.slice(0, 3));
    const mode = isLink ? "120000" : random.pick(["100644", "100755"]);
    const oid = archive.object("blob", content);
    leaves.push({path: below, mode, oid, content});
    return [mode, name, oid];
  });
  const key = ([mode, name]: (typeof entries)[number]) => Buffer.from(mode === "40000" ? `${name}/` : name);
  if (!random.oneIn(200)) entries.sort((a, b) => Buffer.compare(key(a), key(b)));
  const oid = archive.tree(entries);
  const records = folders.flatMap(({name, folder}) => [Buffer.from(name), folder.cached]);
  const counts = Buffer.from(`\0${leaves.length} ${folders.length}\n`);
  return {oid, leaves, cached: Buffer.concat([counts, Buffer.from(oid, "hex"), ...records])};
}

function indexOf(random: Random, {leaves, cached}: Folder, archive: TestArchive): Buffer {
  const entries = leaves.flatMap(({path, mode, oid}): TestIndexEntry[] => {
    if (random.oneIn(10)) return [1, 2, 3].map(stage => ({path, mode, oid, stage}));
    return [{path, mode, oid, ...(random.oneIn(10) ? {extendedFlags: random.pick([0x4000, 0])} : {})}];
  });
  entries.sort((a, b) => Buffer.compare(Buffer.from(a.path), Buffer.from(b.path)));
  const undone = leaves
    .filter(() => random.oneIn(8))
    .map(({path, mode, oid}) =>
      Buffer.concat([Buffer.from(`${path}\0${mode}\x000\x000\0`), Buffer.from(oid, "hex")]),
    );
  const extensions: [string, Buffer][] = [["TREE", cached]];
  if (undone.length > 0) extensions.push(["REUC", Buffer.concat(undone)]);
  const index = indexFile(entries, extensions, {version: 3, format: archive.format});
  if (!random.oneIn(6)) return index;
  const hashBytes = archive.format === "sha1" ? 20 : 32;
  return withChecksum(mutateBytes(random, index.subarray(0, -hashBytes)), archive.format);
}

function mutatedArchive(random: Random): TestArchive {
  const archive = createTestArchive(random.oneIn(6) ? "sha256" : "sha1");
  const {object} = archive;
  archive.object = (type, content) =>
    object(type, type !== "blob" && random.oneIn(200) ? mutateBytes(random, Buffer.from(content)) : content);
  let folder = addFolder(random, archive);
  let commit = archive.commit(folder.oid);
  for (let count = random.number(3); count > 0; count--) {
    folder = addFolder(random, archive);
    commit = archive.commit(folder.oid, ...(random.oneIn(5) ? [commit, commit] : [commit]));
  }
  archive.ref("refs/heads/main", commit);
  archive.head = {kind: "symbolic", ref: "refs/heads/main", oid: commit};
  for (const name of new Set([random.pick(REFS), random.pick(REFS)])) {
    const type = random.pick(["commit", "tree"]);
    const tag = `object ${type === "commit" ? commit : folder.oid}\ntype ${type}\ntag x\n\n`;
    if (random.oneIn(2)) archive.ref(name, random.oneIn(2) ? archive.object("tag", tag) : commit);
    else if (random.oneIn(4)) archive.ref(name, commit, random.pick(REFS));
  }
  if (random.oneIn(8)) archive.head = {kind: "detached", oid: random.pick([commit, folder.oid])};
  if (!random.oneIn(6)) archive.index = indexOf(random, folder, archive);
  for (const {path, mode, content} of folder.leaves)
    if (!random.oneIn(5)) archive.file(path, random.oneIn(9) && mode !== "120000" ? "edited" : content, mode);
  if (random.oneIn(3)) archive.directory(random.pick(NAMES));
  if (random.oneIn(30)) archive.object("blob", "stray");
  return archive;
}

const VALUES = [
  null,
  true,
  -1,
  -0,
  0,
  1,
  1.5,
  2 ** 53,
  "",
  "x",
  "0".repeat(40),
  "100644",
  "refs/heads/main",
  [],
  {},
];

/** Mutates one value anywhere in a manifest, before its digest is computed. */
function mutateMember(random: Random, container: object): void {
  const members: [string, unknown][] = Object.entries(container);
  if (members.length === 0) return;
  const [name, value] = random.pick(members);
  if (typeof value === "object" && value !== null && !random.oneIn(5)) {
    mutateMember(random, value);
    return;
  }
  const other = random.pick([...VALUES, ...members.map(([, member]) => member)]);
  random.pick([
    () => Object.assign(container, {[name]: other}),
    () =>
      Array.isArray(container) ? container.splice(Number(name), 1) : Reflect.deleteProperty(container, name),
    () =>
      Array.isArray(container) ? container.splice(Number(name), 0, other) : Object.assign(container, {other}),
    () => Array.isArray(container) && container.reverse(),
  ])();
}

function mutateFolder(random: Random, folder: string): void {
  const files = readdirSync(folder, {recursive: true, encoding: "utf8"}).filter(name => /[/.]/.test(name));
  const path = join(folder, random.pick(random.oneIn(4) ? ["manifest.json"] : files));
  const rewrite = () => writeFileSync(path, mutateBytes(random, readFileSync(path)));
  random.pick([
    rewrite,
    rewrite,
    rewrite,
    () => renameSync(path, join(folder, random.pick(files))),
    () => rmSync(path),
    () => writeFileSync(`${path}x`, ""),
  ])();
}

/** Returns the validation outcome. Throws if it contradicts the oracle. */
async function tryArchive(random: Random, folder: string): Promise<string> {
  const path = join(folder, "archive");
  try {
    const isFolderMutant = random.oneIn(3);
    mutatedArchive(random).write(path, manifest => {
      if (!isFolderMutant && random.oneIn(2)) mutateMember(random, manifest);
    });
    if (isFolderMutant) mutateFolder(random, path);
    const validation = await validateRepositoryTransferV2(path);
    const manifest: unknown = JSON.parse(readFileSync(join(path, "manifest.json"), "utf8"));
    const contradiction = isDeepStrictEqual(validation.manifest, manifest)
      ? findContradiction(validation, folder)
      : "The manifest holds something else.";
    if (contradiction !== undefined) throw new Error(contradiction);
    return "accepted";
  } catch (error) {
    if (error instanceof RepositoryTransferError) return `${error.code}: ${error.message}`;
    throw error;
  }
}

/** Differential test of the path and symlink rules against their oracles. */
function tryRules(random: Random): void {
  const texts = (most: number, choices: readonly string[]) =>
    Array.from({length: random.number(most) + 1}, () => random.pick(choices)).join("/");
  const paths = Array.from({length: random.number(12)}, (): [string, PathKind] => [
    texts(3, NAMES),
    random.pick(["file", "directory"]),
  ]);
  const links = new Map<string, string>();
  for (const [path] of paths)
    if (!pathsCollide([...links.keys(), path].map(known => [known, "file"])))
      links.set(path, texts(6, ["..", "..", ".", ...NAMES]));

  const passes = (work: () => void) => {
    try {
      work();
      return true;
    } catch {
      return false;
    }
  };
  const registry = pathRegistry();
  if (passes(() => runToCompletion(validateLinkGraph(links))) !== linksStayInside(links))
    throw new Error(`The link validator and its oracle disagree: ${JSON.stringify([...links])}`);
  if (passes(() => void paths.map(([path, kind]) => registry.add(path, kind))) === pathsCollide(paths))
    throw new Error(`The path registry and its oracle disagree: ${JSON.stringify(paths)}`);
}

const outcomes = new Map<string, number>();
let slowest = 0;
let peak = 0;
for (let run = 0; run < RUNS; run++) {
  const random = createRandom(SEED * 1_000_003 + run);
  const folder = mkdtempSync(join(tmpdir(), "lumora-fuzz-"));
  const start = performance.now();
  try {
    const outcome = await tryArchive(random, folder);
    outcomes.set(outcome, (outcomes.get(outcome) ?? 0) + 1);
    for (let count = 0; count < 20; count++) tryRules(random);
  } catch (error) {
    console.error(`Run ${run} of seed ${SEED} failed; its archive is kept in ${folder}.`);
    throw error;
  }
  rmSync(folder, {recursive: true});
  slowest = Math.max(slowest, performance.now() - start);
  peak = Math.max(peak, process.memoryUsage.rss());
}
for (const [outcome, count] of [...outcomes].sort(([, a], [, b]) => b - a))
  console.log(`${String(count).padStart(6)}  ${outcome}`);
console.log(`slowest run ${slowest.toFixed(0)} ms, peak memory ${(peak / 1e6).toFixed(0)} MB`);
if (slowest > MAX_MS || peak > MAX_MEMORY_BYTES) throw new Error("A mutant took too much time or memory.");
