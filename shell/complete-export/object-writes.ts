import {mkdir, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {decodeStrictUtf8} from "../../shared/bytes/strict-text.ts";
import {refuse} from "./export-errors.ts";
import type {FileRecord, ReadDiskRecord, SourceGit} from "./export-records.ts";

/** Runs Git in the attempt's private repository, through an index of its own. */
export type WorkGit = SourceGit;

const TREE_ENTRY = /^(\d{6}) (blob|tree|commit) ([0-9a-f]{40})\t(.+)$/s;

/** Writes files as blobs and proves that each became the blob of what was read before. */
export async function writeBlobs(
  work: WorkGit,
  control: string,
  records: readonly ReadDiskRecord[],
): Promise<void> {
  if (records.length === 0) return;
  const links = join(control, "links");
  await mkdir(links, {mode: 0o700});
  const names: string[] = [];
  for (const [index, {absolute, content}] of records.entries()) {
    // Git follows links here, but a link's blob holds its text.
    const text = join(links, String(index));
    if (content !== undefined) await writeFile(text, content, {flag: "wx", mode: 0o600});
    names.push(content === undefined ? absolute : text);
  }
  const {stdout} = await work(["hash-object", "-w", "--no-filters", "--stdin-paths"], {
    input: `${names.join("\n")}\n`,
    streamed: true,
    failure: "SOURCE_CHANGED",
  });
  const oids = stdout.toString("latin1").split("\n");
  if (oids.pop() !== "" || oids.length !== records.length) refuse("SOURCE_CHANGED");
  for (const [index, {oid, path}] of records.entries())
    if (oids[index] !== oid) refuse("SOURCE_CHANGED", {path});
}

/** Proves that a written tree lists exactly the records. */
export async function assertTree(work: WorkGit, tree: string, records: readonly FileRecord[]): Promise<void> {
  const {stdout} = await work(["ls-tree", "-r", "-z", "--full-tree", tree], {streamed: true});
  const text = decodeStrictUtf8(stdout) ?? refuse("INTERNAL");
  const expected = new Map(records.map(record => [record.path, record]));
  for (const line of text.split("\0")) {
    if (line === "") continue;
    const [, mode, type, oid, path = ""] = TREE_ENTRY.exec(line) ?? [];
    const record = expected.get(path);
    if (type !== "blob" || record?.mode !== mode || record?.oid !== oid) refuse("INTERNAL");
    expected.delete(path);
  }
  // Git leaves out names that it takes for its own folder in another spelling.
  for (const path of expected.keys()) refuse("UNSUPPORTED_PATH", {path});
}
