/**
 * Times the validation of transfer archives against sha256sum.
 *
 *   npm run bench -- repository-transfer [--files 100000] [--folder /tmp/x]
 *
 * Both archives contain the same small files: untracked in one, and tracked in the other, where each is also
 * a Git object and an index entry. `--folder` keeps the archives for the next run.
 */
import {execFile, execFileSync} from "node:child_process";
import {existsSync, mkdirSync, mkdtempSync, rmSync, statSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {fileURLToPath} from "node:url";
import {parseArgs, promisify} from "node:util";
import {validateRepositoryTransferV2} from "#shared/repository-transfer/repository-transfer.ts";
import {
  createTestArchive,
  indexFile,
  type TestArchive,
  type TestIndexEntry,
} from "#shared/repository-transfer/testing/archives.ts";
import {timed} from "./support/timed.ts";

const {values} = parseArgs({
  options: {
    files: {type: "string", default: "100000"},
    folder: {type: "string"},
    /** Internal: builds the archives in a child process, so that its memory is not measured. */
    build: {type: "string"},
  },
});
const run = promisify(execFile);
const FILES_IN_FOLDER = 20;
const FOLDERS_IN_FOLDER = 20;

interface Subtree {
  readonly oid: string;
  readonly files: number;
  /** Its records in the index's cache-tree extension. */
  readonly cached: Buffer;
}

interface Target {
  readonly working: TestArchive;
  /** Receives the Git objects. */
  readonly history: TestArchive;
  readonly entries: TestIndexEntry[];
}

/** Adds a folder with `files` files in its subtree. */
function addFolder(target: Target, path: string, files: number): Subtree {
  const {working, history, entries} = target;
  const inside: [mode: string, name: string, oid: string][] = [];
  const subtrees: Buffer[] = [];
  const isLeaf = files <= FILES_IN_FOLDER;
  const share = isLeaf ? 1 : Math.max(FILES_IN_FOLDER, Math.ceil(files / FOLDERS_IN_FOLDER));
  for (let done = 0; done < files; done += share) {
    const name = `${isLeaf ? "file" : "module"}-${String(inside.length).padStart(2, "0")}`;
    const below = path === "" ? name : `${path}/${name}`;
    if (isLeaf) {
      const text = `export const name = ${JSON.stringify(below)};\n`.repeat(1 + (done % 9));
      const oid = history.object("blob", text);
      working.file(below, text);
      entries.push({path: below, oid});
      inside.push(["100644", name, oid]);
    } else {
      const subtree = addFolder(target, below, Math.min(share, files - done));
      subtrees.push(Buffer.from(name), subtree.cached);
      inside.push(["40000", name, subtree.oid]);
    }
  }
  const oid = history.tree(inside);
  const counts = Buffer.from(`\0${files} ${isLeaf ? 0 : inside.length}\n`);
  return {oid, files, cached: Buffer.concat([counts, Buffer.from(oid, "hex"), ...subtrees])};
}

function buildArchives(folder: string, files: number): void {
  const history = createTestArchive();
  const alone = createTestArchive();
  addFolder({working: alone, history, entries: []}, "", files);
  alone.write(join(folder, "alone"));

  const entries: TestIndexEntry[] = [];
  const top = addFolder({working: history, history, entries}, "", files);
  const commit = history.commit(top.oid);
  history.ref("refs/heads/main", commit);
  history.head = {kind: "symbolic", ref: "refs/heads/main", oid: commit};
  history.index = indexFile(entries, [["TREE", top.cached]]);
  history.write(join(folder, "tracked"));
}

async function measure(archive: string): Promise<void> {
  const checksums = "find objects files -type f -print0 | xargs -0 sha256sum > /dev/null";
  await timed("sha256sum of every payload", () => run("sh", ["-c", checksums], {cwd: archive}));
  const {fileCount, objectCount} = await timed("validation", () => validateRepositoryTransferV2(archive));
  console.log(`  ${fileCount} files, ${objectCount} objects`);
}

async function measureAll(folder: string): Promise<void> {
  const archives = join(folder, `archives-${values.files}`);
  if (!existsSync(archives)) {
    console.log("Building the archives…");
    mkdirSync(archives);
    const script = fileURLToPath(import.meta.url);
    execFileSync(process.execPath, [script, "--files", values.files, "--build", archives]);
  }
  for (const name of ["alone", "tracked"]) {
    console.log(
      `${name}, with a manifest of ${megabytes(statSync(join(archives, name, "manifest.json")).size)} MB`,
    );
    await measure(join(archives, name));
  }
  console.log(`memory ${megabytes(process.resourceUsage().maxRSS * 1024)} MB`);
}

const megabytes = (bytes: number) => (bytes / 1e6).toFixed(0);

if (values.build !== undefined) buildArchives(values.build, Number(values.files));
else {
  const folder = values.folder ?? mkdtempSync(join(tmpdir(), "lumora-benchmark-"));
  try {
    await measureAll(folder);
  } finally {
    if (values.folder === undefined) rmSync(folder, {recursive: true, force: true});
  }
}
