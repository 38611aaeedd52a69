/**
 * Validates worst-case transfer archives of the maximum size. Each runs in its own process with a bounded
 * heap and must be accepted or rejected without crashing.
 *
 *   npm run fuzz -- transfer-bombs [name]
 */
import {execFileSync} from "node:child_process";
import {mkdirSync, mkdtempSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {fileURLToPath} from "node:url";
import {
  DEFAULT_LIMITS,
  RepositoryTransferError,
  validateRepositoryTransferV2,
} from "#shared/repository-transfer/repository-transfer.ts";
import {
  createTestArchive,
  indexFile,
  type TestArchive,
} from "#shared/repository-transfer/testing/archives.ts";

/**
 * Holds for the validation only; the build gets a larger heap.
 */
const HEAP_MEGABYTES = 2000;
/**
 * A child that takes longer is killed, and `execFileSync` throws, which ends the whole run.
 */
const TIMEOUT_MS = 300_000;

function manifestOf(start: string, unit: (index: number) => string, end: string) {
  return (folder: string) => {
    // The empty name stands for the folder itself, which has to exist before the other two.
    for (const name of ["", "objects", "files"]) mkdirSync(join(folder, name));
    const parts = [start];
    let left = DEFAULT_LIMITS.maxManifestBytes - start.length - end.length;
    // Stops with at most 20 characters left, so a unit of up to 20 characters cannot exceed the
    // limit. With `[1],` a rest of 24 takes one more unit and ends at 20. Lengths equal bytes only
    // while the texts are ASCII.
    for (let index = 0; left > 20; index++) {
      const part = unit(index);
      parts.push(part);
      left -= part.length;
    }
    writeFileSync(join(folder, "manifest.json"), [...parts, end].join(""));
  };
}

function archiveOf(fill: (archive: TestArchive) => void) {
  return (folder: string) => {
    const archive = createTestArchive();
    fill(archive);
    archive.write(folder);
  };
}

/** A 250 MB tree with as many entries as the history walk allows. */
const wideTree = (mode: string) =>
  archiveOf(archive => {
    const oid = Buffer.from(archive.object("blob", "x"), "hex");
    // The placeholder name has the same five characters as the final ones, so all entries have one
    // length and can be filled in by offset.
    const entry = Buffer.concat([Buffer.from(`${mode} 00000\0`), oid]);
    const count = 7_900_000;
    const body = Buffer.alloc(entry.length * count, entry);
    // Five digits in base 36 suffice for about 60 million names. Entry 36 becomes `00010`, and the
    // padding keeps the names unique and in the ascending order that Git expects of a tree.
    for (let index = 0; index < count; index++)
      body.write(index.toString(36).padStart(5, "0"), index * entry.length + mode.length + 1, "latin1");
    archive.ref("refs/tags/tree", archive.object("tree", body));
  });

const longHeader = (line: (commit: string) => string, count: number) =>
  archiveOf(archive => {
    const tree = archive.tree([]);
    // One commit's id serves all lines, so five million parents need only a single parent object.
    const lines = line(archive.commit(tree)).repeat(count);
    archive.ref("refs/heads/other", archive.object("commit", `tree ${tree}\n${lines}\n`));
  });

/** Paths of two thousand folders each, or many links with a target of as many parts. */
const deepIndex = (count: number, folders: number) =>
  archiveOf(archive => {
    const oid = archive.object("blob", `${"a/".repeat(2000)}b`);
    // The paths differ in their first part, so no two of them share a folder. With `folders` 0
    // each is a plain name at the root.
    const paths = Array.from(
      {length: count},
      (_, index) => `${String(index).padStart(6, "0")}${"/a".repeat(folders)}`,
    );
    archive.index = indexFile(paths.map(path => ({path, oid, mode: "120000"})));
  });

/**
 * The values are functions, so an archive is built only when its name is asked for.
 */
const BOMBS: Readonly<Record<string, (folder: string) => void>> = {
  "small lists": manifestOf("[", () => "[1],", "0]"),
  "small records": manifestOf("[", () => "{},", "0]"),
  "one record with many names": manifestOf("{", index => `"${index.toString(36)}":0,`, '"":0}'),
  "a list in a list in a list": manifestOf("", () => "[[[[[[[[", ""),
  "a tree of many files": wideTree("100644"),
  "a tree of many links": wideTree("120000"),
  "a commit with many parents": longHeader(commit => `parent ${commit}\n`, 5_000_000),
  "a commit with many lines": longHeader(() => " \n", 130_000_000),
  "an index of deep paths": deepIndex(15_000, 2000),
  "an index of long links": deepIndex(300_000, 0),
};

async function validate(folder: string): Promise<void> {
  const start = performance.now();
  const outcome = await validateRepositoryTransferV2(folder).then(
    () => "accepted",
    (error: unknown) => {
      // Only a deliberate rejection is an outcome. Any other error makes the child fail, and with
      // it the run.
      if (error instanceof RepositoryTransferError) return error.message;
      throw error;
    },
  );
  const seconds = ((performance.now() - start) / 1000).toFixed(1);
  // `maxRSS` is in kilobytes and covers the whole process, not just the heap.
  const memory = (process.resourceUsage().maxRSS / 1024).toFixed(0);
  console.log(`  ${seconds.padStart(6)} s ${memory.padStart(5)} MB  ${outcome}`);
}

const [name, action, folder] = process.argv.slice(2);
// Three arguments mark a child started by `run` below. With a name or nothing, this process is the
// parent.
if (name !== undefined && folder !== undefined) {
  if (action === "build") BOMBS[name]?.(folder);
  else await validate(folder);
} else
  for (const bomb of name === undefined ? Object.keys(BOMBS) : [name]) {
    // Only the parent folder is made here, because the build creates `archive` itself.
    const parent = mkdtempSync(join(tmpdir(), "lumora-bomb-"));
    const run = (heap: number, what: string) =>
      execFileSync(
        process.execPath,
        [`--max-old-space-size=${heap}`, fileURLToPath(import.meta.url), bomb, what, join(parent, "archive")],
        {stdio: "inherit", timeout: TIMEOUT_MS},
      );
    try {
      console.log(bomb);
      // Building in a process of its own keeps its memory out of the peak that `validate` prints.
      run(8000, "build");
      run(HEAP_MEGABYTES, "validate");
    } finally {
      rmSync(parent, {recursive: true, force: true});
    }
  }
