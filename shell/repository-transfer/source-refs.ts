import {lstat, realpath} from "node:fs/promises";
import {join} from "node:path";
import {type GitObjectFormat, oidPattern, sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {refuseTransfer} from "#shared/repository-transfer/transfer-errors.ts";
import type {TransferRef} from "#shared/repository-transfer/transfer-records.ts";
import {decodeMetadata, stableBytes} from "../git/metadata-reads.ts";
import type {RepositoryLayout} from "../git/repository-layout.ts";
import {sortedNames} from "./source-text.ts";

const REF_BYTES = 8192;
const MAX_CHAIN_NAMES = 65;
export const SYMBOLIC_PREFIX = "ref: ";

/** Refs that are private to each linked worktree. */
const PER_WORKTREE = /^refs\/(?:bisect|worktree|rewritten)\//;

/** An object id, or the target name of a symbolic ref. */
type RefTarget = {readonly oid: string} | {readonly symbolicTarget: string};

export interface SourceRefs {
  /** Sorted by name, by UTF-16 code unit. */
  readonly refs: readonly TransferRef[];
  /** Follows symbolic refs to an object id; undefined if the ref does not exist. */
  resolve(name: string): string | undefined;
  /** The digest of each file read, by path. */
  readonly digests: ReadonlyMap<string, string>;
}

export interface RefLimits {
  readonly maxObjects: number;
  readonly maxManifestBytes: number;
}

/** Reads all refs visible to the checkout in `layout` directly from the repository's files. */
export async function readRefs(
  {gitDir, commonDir}: RepositoryLayout,
  format: GitObjectFormat,
  {maxObjects, maxManifestBytes}: RefLimits,
): Promise<SourceRefs> {
  const targets = new Map<string, RefTarget>();
  const digests = new Map<string, string>();
  const add = (name: string, target: RefTarget) => {
    targets.set(name, target);
    if (targets.size > maxObjects)
      refuseTransfer("LIMIT_EXCEEDED", "The repository has too many references.");
  };
  for (const folder of new Set([commonDir, gitDir])) {
    const isTaken = (name: string) => gitDir === commonDir || PER_WORKTREE.test(name) === (folder === gitDir);
    const packed = await stableBytes(join(folder, "packed-refs"), maxManifestBytes, true);
    if (packed !== null) {
      digests.set(join(folder, "packed-refs"), sha256Hex(packed));
      for (const {name, oid} of packedRefs(packed, format)) if (isTaken(name)) add(name, {oid});
    }
    for await (const name of looseRefs(folder, "refs", isTaken)) {
      const bytes = await stableBytes(join(folder, name), REF_BYTES);
      digests.set(join(folder, name), sha256Hex(bytes));
      add(name, looseTarget(bytes, format));
    }
  }
  const resolve = (name: string) => resolveRef(name, targets);
  const refs = [...targets].map(([name, target]) => {
    const oid = resolve(name) ?? refuseTransfer("INVALID_REF", "A symbolic Git reference has no target.");
    return "oid" in target ? {name, oid} : {name, oid, ...target};
  });
  return {refs: refs.sort((a, b) => (a.name < b.name ? -1 : 1)), resolve, digests};
}

function* packedRefs(bytes: Buffer, format: GitObjectFormat): Generator<{name: string; oid: string}> {
  const pattern = oidPattern(format);
  for (const line of decodeMetadata(bytes).split("\n")) {
    if (line === "" || line.startsWith("#") || line.startsWith("^")) continue;
    const space = line.indexOf(" ");
    const oid = line.slice(0, space);
    const name = line.slice(space + 1);
    if (!pattern.test(oid) || !name.startsWith("refs/"))
      refuseTransfer("INVALID_REF", "Packed Git references are invalid.");
    yield {name, oid};
  }
}

async function* looseRefs(
  folder: string,
  parent: string,
  isTaken: (name: string) => boolean,
): AsyncGenerator<string> {
  const path = join(folder, parent);
  const canonical = await realpath(path).catch((error: unknown) => {
    // A linked worktree has no refs folder until it has refs of its own.
    if (parent === "refs" && isErrno(error, "ENOENT")) return undefined;
    throw error;
  });
  if (canonical === undefined) return;
  if (canonical !== path)
    refuseTransfer("UNSUPPORTED_METADATA", "Symbolic reference directories are not supported.");
  for (const entry of await sortedNames(path)) {
    const name = `${parent}/${entry}`;
    const status = await lstat(join(folder, name));
    if (status.isSymbolicLink())
      refuseTransfer("UNSUPPORTED_METADATA", "Symbolic reference files are not supported.");
    if (status.isDirectory()) yield* looseRefs(folder, name, isTaken);
    else if (isTaken(name)) {
      if (!status.isFile())
        refuseTransfer("UNSUPPORTED_METADATA", "A Git reference is not an ordinary file.");
      yield name;
    }
  }
}

function looseTarget(bytes: Buffer, format: GitObjectFormat): RefTarget {
  const text = decodeMetadata(bytes).trimEnd();
  if (text.startsWith(SYMBOLIC_PREFIX)) return {symbolicTarget: text.slice(SYMBOLIC_PREFIX.length)};
  if (!oidPattern(format).test(text))
    refuseTransfer("INVALID_REF", "A Git reference is invalid or currently locked.");
  return {oid: text};
}

function resolveRef(start: string, targets: ReadonlyMap<string, RefTarget>): string | undefined {
  const chain = new Set<string>();
  let name = start;
  for (;;) {
    if (chain.has(name) || chain.size === MAX_CHAIN_NAMES)
      refuseTransfer("INVALID_REF", "Git symbolic references contain a cycle.");
    chain.add(name);
    const target = targets.get(name);
    if (target === undefined || "oid" in target) return target?.oid;
    name = target.symbolicTarget;
  }
}
