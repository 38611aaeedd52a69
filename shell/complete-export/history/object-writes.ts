import {mkdir, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import type {ManifestFile} from "#shared/complete-copy/manifest-records.ts";
import {refuse} from "../export-errors.ts";
import type {ReadDiskRecord, SourceGit} from "../export-records.ts";
import {nulEnded} from "../source/listing-text.ts";

const SLOWEST_BYTES_PER_MS = 5000;

/** Runs Git in the attempt's private repository, through an index of its own. */
export type WorkGit = SourceGit;

/** Writes files as blobs and proves that each became the blob of what was read before. */
export async function writeBlobs(
  work: WorkGit,
  control: string,
  root: string,
  records: readonly ReadDiskRecord[],
): Promise<void> {
  if (records.length === 0) return;
  const links = join(control, "links");
  await mkdir(links, {mode: 0o700});
  const names: string[] = [];
  for (const [index, {path, content}] of records.entries()) {
    // Git follows links here, but a link's blob holds its text.
    const text = join(links, String(index));
    if (content !== undefined) await writeFile(text, content, {flag: "wx", mode: 0o600});
    names.push(content === undefined ? join(root, path) : text);
  }
  const {stdout} = await work(["hash-object", "-w", "--no-filters", "--stdin-paths"], {
    input: `${names.join("\n")}\n`,
    streamed: true,
    // Git says nothing before a file is written, which takes long for a very large one.
    patienceMs: records.reduce((most, {bytes}) => Math.max(most, bytes), 0) / SLOWEST_BYTES_PER_MS,
    failure: "SOURCE_CHANGED",
  });
  const oids = stdout.toString("latin1").split("\n");
  if (oids.pop() !== "" || oids.length !== records.length) refuse("SOURCE_CHANGED");
  for (const [index, {oid, path}] of records.entries())
    if (oids[index] !== oid) refuse("SOURCE_CHANGED", {path});
}

/** Files as Git lists a tree that holds them, which is also how it reads them into an index. */
export function treeListing(files: readonly ManifestFile[]): Buffer {
  // Written one by one: as a list of texts, a large project's would stay in memory for long.
  let listing = Buffer.allocUnsafe(1024 * 1024);
  let length = 0;
  for (const {mode, oid, path} of files) {
    const entry = `${mode} blob ${oid}\t${path}\0`;
    if (length + 3 * entry.length > listing.length) listing = Buffer.concat([listing], 2 * listing.length);
    length += listing.write(entry, length);
  }
  return listing.subarray(0, length);
}

const LIST_TREE = ["ls-tree", "-r", "-z", "--full-tree"];

/** Whether a tree lists exactly this. The answer is compared as it arrives and never held. */
export async function treeLists(git: SourceGit, tree: string, expected: Buffer): Promise<boolean> {
  let position = 0;
  let same = true;
  await git([...LIST_TREE, tree], {
    streamed: true,
    onStdout(piece) {
      same &&= piece.equals(expected.subarray(position, position + piece.length));
      position += piece.length;
    },
  });
  return same && position === expected.length;
}

/** Proves that a written tree lists exactly the copied files. */
export async function assertTree(
  work: WorkGit,
  tree: string,
  files: readonly ManifestFile[],
  expected: Buffer,
): Promise<void> {
  if (await treeLists(work, tree, expected)) return;
  // Git leaves out names that it takes for its own folder in another spelling.
  const {stdout} = await work([...LIST_TREE, tree], {streamed: true});
  const listed = new Set(
    [...nulEnded(decodeStrictUtf8(stdout) ?? "")].map(entry => entry.slice(entry.indexOf("\t") + 1)),
  );
  const path = files.find(file => !listed.has(file.path))?.path;
  refuse(path === undefined ? "INTERNAL" : "UNSUPPORTED_PATH", {path});
}
