/*
 * Builds repository transfer archives and Git index files in memory, so that tests need no Git
 * installation. Calls on an archive collect objects, payloads, folders and refs in shared maps and
 * lists, and `write` turns them into a manifest and a folder on disk. A tree needs the ids of its
 * entries and a commit the id of its tree, so objects are built from the leaves up. Index bytes
 * are made separately and must be assigned to the archive before it is written.
 */
import {createHash} from "node:crypto";
import {mkdirSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {type GitObjectFormat, type GitObjectType, gitObjectId, sha256Hex} from "#shared/bytes/digests.ts";
import {parseGitIndex} from "../git-index-parser.ts";
import {computeSnapshotSha256} from "../manifest-values.ts";

type Content = string | Uint8Array;

/** A loosely typed manifest that tests can corrupt. */
export interface DraftManifest extends Record<string, unknown> {
  refs: Record<string, unknown>[];
  objects: Record<string, unknown>[];
  index: Record<string, unknown> & {entries: unknown[]};
  files: Record<string, unknown>[];
  directories: unknown[];
  completeness: Record<string, unknown>;
}

/** Builds an archive without Git. It is valid unless a test changes it. */
export interface TestArchive {
  readonly format: GitObjectFormat;
  object(type: GitObjectType, body: Content): string;
  tree(entries: readonly (readonly [mode: string, name: string, oid: string])[]): string;
  commit(tree: string, ...parents: string[]): string;
  /** Adds a working tree file and its parent folders. */
  file(path: string, content: Content, mode?: string): void;
  directory(path: string): void;
  ref(name: string, oid: string, symbolicTarget?: string): void;
  /**
   * Read when `write` runs, so a test can assign it at any time before. Adding commits or refs
   * does not update it.
   */
  head: Record<string, unknown>;
  index: Buffer | undefined;
  /** Writes the archive to a new folder, computing the digest after applying `change`. */
  write(folder: string, change?: (manifest: DraftManifest) => void): DraftManifest;
}

export function createTestArchive(format: GitObjectFormat = "sha1"): TestArchive {
  const objects = new Map<string, {type: GitObjectType; body: Buffer}>();
  const payloads = new Map<string, Buffer>();
  const files: Record<string, unknown>[] = [];
  const directories = new Set<string>();
  const refs: Record<string, unknown>[] = [];
  const archive: TestArchive = {
    format,
    head: {kind: "symbolic", ref: "refs/heads/main", oid: null},
    index: undefined,
    // The id derives from type and body, so adding the same object twice leaves one record.
    object(type, content) {
      const body = Buffer.from(content);
      const oid = gitObjectId(type, body, format);
      objects.set(oid, {type, body});
      return oid;
    },
    // Object ids are stored as raw bytes, not hex. Entries keep the order given, so the caller
    // must supply them in Git's order.
    tree: entries =>
      archive.object(
        "tree",
        Buffer.concat(
          entries.flatMap(([mode, name, oid]) => [Buffer.from(`${mode} ${name}\0`), Buffer.from(oid, "hex")]),
        ),
      ),
    // Author, times and message are fixed, so the same tree and parents give the same commit id in
    // every run.
    commit: (tree, ...parents) =>
      archive.object(
        "commit",
        [
          `tree ${tree}`,
          ...parents.map(parent => `parent ${parent}`),
          "author Ada <ada@lumora.invalid> 1700000000 +0100",
          "committer Ada <ada@lumora.invalid> 1700000000 +0100",
          "",
          "Change\n",
        ].join("\n"),
      ),
    file(path, content, mode = "100644") {
      const bytes = Buffer.from(content);
      const sha256 = sha256Hex(bytes);
      // Files with equal content share one payload but keep separate records.
      payloads.set(sha256, bytes);
      files.push({path, mode, size: bytes.length, sha256});
      const parts = path.split("/").slice(0, -1);
      // For `a/b/c.txt` this adds `a`, then `a/b`. The set drops folders that are already known.
      for (const depth of parts.keys()) archive.directory(parts.slice(0, depth + 1).join("/"));
    },
    directory: path => void directories.add(path),
    // The key is left out when there is no target, so the record in memory has the same keys as
    // its JSON.
    ref: (name, oid, symbolicTarget) =>
      void refs.push({name, oid, ...(symbolicTarget === undefined ? {} : {symbolicTarget})}),
    write(folder, change) {
      const listed = [...objects].map(([oid, {type, body}]) => ({oid, type, size: body.length}));
      const total = (records: readonly Record<string, unknown>[]) =>
        records.reduce((sum, {size}) => sum + Number(size), 0);
      // Counts and totals are taken before `change` runs. A change that adds or removes records
      // must also adjust `completeness`, unless the mismatch is what the test wants.
      const manifest: DraftManifest = {
        format: "repository-transfer-v2",
        version: 2,
        objectFormat: format,
        head: archive.head,
        refs,
        objects: listed,
        index: indexRecord(archive.index, format),
        files,
        directories: [...directories],
        completeness: {
          complete: true,
          fileCount: files.length,
          totalFileBytes: total(files),
          objectCount: listed.length,
          totalObjectBytes: total(listed),
        },
      };
      // The clone keeps changes away from the archive's own lists, so the same archive can be
      // written again unchanged to another folder.
      const draft = structuredClone(manifest);
      change?.(draft);
      // The digest covers the changed draft, so a corrupted manifest still carries a matching
      // digest. To test a wrong one, `change` sets `source` itself.
      if (!("source" in draft)) draft.source = {snapshotSha256: computeSnapshotSha256(draft)};
      // The empty name creates `folder` itself, which must come first. It must not exist yet, and
      // its parent must, because creation is not recursive.
      for (const name of ["", "objects", "files"]) mkdirSync(join(folder, name));
      // Contents come from the archive, not the draft, so a change to the manifest alone makes it
      // disagree with the disk.
      for (const [oid, {body}] of objects) writeFileSync(join(folder, "objects", oid), body);
      for (const [sha256, bytes] of payloads) writeFileSync(join(folder, "files", sha256), bytes);
      if (archive.index !== undefined) writeFileSync(join(folder, "index.bin"), archive.index);
      writeFileSync(join(folder, "manifest.json"), `${JSON.stringify(draft, null, 2)}\n`);
      return draft;
    },
  };
  return archive;
}

function indexRecord(bytes: Buffer | undefined, format: GitObjectFormat): DraftManifest["index"] {
  if (bytes === undefined) return {present: false, sha256: null, size: 0, version: null, entries: []};
  // Parsing happens before anything is written: if the parser throws on these bytes, `write` fails
  // without creating a folder.
  const {version, entries} = parseGitIndex(bytes, format);
  return {present: true, sha256: sha256Hex(bytes), size: bytes.length, version, entries: [...entries]};
}

export interface TestIndexEntry {
  /**
   * Raw bytes allow paths that are not valid UTF-8.
   */
  readonly path: Content;
  readonly mode?: string;
  readonly oid?: string;
  readonly stage?: number;
  /**
   * Replaces the whole first flag word, including stage, extended bit and name length.
   */
  readonly flags?: number;
  readonly extendedFlags?: number;
}

/** Serialises a Git index. Stage, name length and padding are valid unless overridden. */
export function indexFile(
  entries: readonly TestIndexEntry[],
  extensions: readonly (readonly [signature: string, data: Content])[] = [],
  {version = 2, format = "sha1"}: {version?: number; format?: GitObjectFormat} = {},
): Buffer {
  const header = Buffer.alloc(12);
  header.write("DIRC");
  // The version changes only this number, not the layout of entries. Setting `extendedFlags` does
  // not raise it.
  header.writeUInt32BE(version, 4);
  header.writeUInt32BE(entries.length, 8);
  const parts = [header, ...entries.map(entry => indexEntry(entry, format))];
  for (const [signature, content] of extensions) {
    const data = Buffer.from(content);
    const size = Buffer.alloc(4);
    size.writeUInt32BE(data.length);
    parts.push(Buffer.from(signature), size, data);
  }
  return withChecksum(Buffer.concat(parts), format);
}

/**
 * Hashes exactly the bytes given. To seal an edited index again, cut off the old checksum first:
 * 20 bytes for SHA-1, 32 for SHA-256.
 */
export function withChecksum(content: Uint8Array, format: GitObjectFormat = "sha1"): Buffer {
  return Buffer.concat([content, createHash(format).update(content).digest()]);
}

function indexEntry(entry: TestIndexEntry, format: GitObjectFormat): Buffer {
  const {mode = "100644", oid = "1".repeat(format === "sha1" ? 40 : 64), stage = 0, extendedFlags} = entry;
  const path = Buffer.from(entry.path);
  const status = Buffer.alloc(40);
  // The mode is octal text: `100644` is stored as 0x81a4. The other status fields stay zero.
  status.writeUInt32BE(Number.parseInt(mode, 8), 24);
  const flags = Buffer.alloc(extendedFlags === undefined ? 2 : 4);
  const extended = extendedFlags === undefined ? 0 : 0x4000;
  // `??` binds more loosely than `|`, so the right side is computed as a whole. Stage 2 with a
  // five-byte path gives 0x2005. The length has 12 bits, so longer paths store 4095.
  flags.writeUInt16BE(entry.flags ?? extended | (stage << 12) | Math.min(path.length, 0xfff));
  if (extendedFlags !== undefined) flags.writeUInt16BE(extendedFlags, 2);
  const content = Buffer.concat([status, Buffer.from(oid, "hex"), flags, path]);
  // Adds one to eight zero bytes, so the path always ends in a NUL. With SHA-1 and no extended
  // flags, a one-byte path makes 63 bytes and gets one; a two-byte path makes 64 and gets eight.
  return Buffer.concat([content, Buffer.alloc(8 - (content.length % 8))]);
}
