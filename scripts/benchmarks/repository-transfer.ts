/**
 * Times the validation of a transfer archive beside a plain checksum of the same files, and shows for how long it held
 * the event loop at most.
 *
 *   node scripts/benchmarks/repository-transfer.ts [--files 100000] [--folder /tmp/x]
 *
 * The files are small and tracked, so that the archive holds each of them as a file, as a Git object and in the index.
 * `--folder` keeps the archive there for the next run.
 */
import {execFileSync} from "node:child_process";
import {existsSync, mkdtempSync, rmSync, statSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {monitorEventLoopDelay} from "node:perf_hooks";
import {fileURLToPath} from "node:url";
import {parseArgs} from "node:util";
import {validateRepositoryTransferV2} from "../../shared/repository-transfer/repository-transfer.ts";
import {
  createTestArchive,
  indexFile,
  type TestArchive,
  type TestIndexEntry,
} from "../../shared/repository-transfer/test-archives.ts";

const {values} = parseArgs({
  options: {
    files: {type: "string", default: "100000"},
    folder: {type: "string"},
    /** Set by this script for its own child, whose memory then does not count. */
    build: {type: "string"},
  },
});
const FILES_IN_FOLDER = 20;
const FOLDERS_IN_FOLDER = 20;

interface Subtree {
  readonly oid: string;
  readonly files: number;
  /** Its records in the index's cache of trees. */
  readonly cached: Buffer;
}

/** A folder with `files` files in it or below, and everything that Git keeps of them. */
function addFolder(archive: TestArchive, entries: TestIndexEntry[], path: string, files: number): Subtree {
  const inside: [mode: string, name: string, oid: string][] = [];
  const subtrees: Buffer[] = [];
  const isLeaf = files <= FILES_IN_FOLDER;
  const share = isLeaf ? 1 : Math.max(FILES_IN_FOLDER, Math.ceil(files / FOLDERS_IN_FOLDER));
  for (let done = 0; done < files; done += share) {
    const name = `${isLeaf ? "file" : "module"}-${String(inside.length).padStart(2, "0")}`;
    const below = path === "" ? name : `${path}/${name}`;
    if (isLeaf) {
      const text = `export const name = ${JSON.stringify(below)};\n`.repeat(1 + (done % 9));
      const oid = archive.object("blob", text);
      archive.file(below, text);
      entries.push({path: below, oid});
      inside.push(["100644", name, oid]);
    } else {
      const subtree = addFolder(archive, entries, below, Math.min(share, files - done));
      subtrees.push(Buffer.from(name), subtree.cached);
      inside.push(["40000", name, subtree.oid]);
    }
  }
  const oid = archive.tree(inside);
  const counts = Buffer.from(`\0${files} ${isLeaf ? 0 : inside.length}\n`);
  return {oid, files, cached: Buffer.concat([counts, Buffer.from(oid, "hex"), ...subtrees])};
}

function buildArchive(folder: string, files: number): void {
  const archive = createTestArchive();
  const entries: TestIndexEntry[] = [];
  const top = addFolder(archive, entries, "", files);
  const commit = archive.commit(top.oid);
  archive.ref("refs/heads/main", commit);
  archive.head = {kind: "symbolic", ref: "refs/heads/main", oid: commit};
  archive.index = indexFile(entries, [["TREE", top.cached]]);
  archive.write(folder);
}

async function time(name: string, work: () => unknown): Promise<void> {
  const start = performance.now();
  await work();
  console.log(`  ${name.padEnd(38)} ${((performance.now() - start) / 1000).toFixed(2).padStart(7)} s`);
}

async function measure(folder: string): Promise<void> {
  const archive = join(folder, `archive-${values.files}`);
  if (!existsSync(archive)) {
    console.log("Building the archive…");
    const script = fileURLToPath(import.meta.url);
    execFileSync(process.execPath, [script, "--files", values.files, "--build", archive]);
  }
  const size = statSync(join(archive, "manifest.json")).size;
  console.log(`${values.files} files, a manifest of ${(size / 1e6).toFixed(1)} MB`);
  const checksums = "find objects files -type f -print0 | xargs -0 sha256sum > /dev/null";
  await time("sha256sum of every payload", () => execFileSync("sh", ["-c", checksums], {cwd: archive}));
  const delay = monitorEventLoopDelay({resolution: 1});
  delay.enable();
  await time("validation", () => validateRepositoryTransferV2(archive));
  delay.disable();
  const memory = process.resourceUsage().maxRSS / 1024;
  console.log(`  event loop held at most                ${(delay.max / 1e6).toFixed(0).padStart(7)} ms`);
  console.log(`  memory                                 ${memory.toFixed(0).padStart(7)} MB`);
}

if (values.build !== undefined) buildArchive(values.build, Number(values.files));
else {
  const folder = values.folder ?? mkdtempSync(join(tmpdir(), "lumora-benchmark-"));
  try {
    await measure(folder);
  } finally {
    if (values.folder === undefined) rmSync(folder, {recursive: true, force: true});
  }
}
