import {join} from "node:path";
import {type GitObjectFormat, oidPattern, sha256Hex} from "#shared/bytes/digests.ts";
import {type ParsedGitIndex, readGitIndex} from "#shared/repository-transfer/git-index-parser.ts";
import type {TransferLimits} from "#shared/repository-transfer/repository-transfer.ts";
import {sourceError} from "#shared/repository-transfer/transfer-errors.ts";
import type {TransferHead, TransferIndex, TransferRef} from "#shared/repository-transfer/transfer-records.ts";
import {createTimeSlicer, runTimeSliced} from "#shared/time-slicing.ts";
import {decodeMetadata, stableBytes} from "../git/metadata-reads.ts";
import {layoutFor, type RepositoryLayout, readConfig} from "../git/repository-layout.ts";
import {checkNotAborted} from "../git/sealed-git.ts";
import {readRefs, type SourceRefs, SYMBOLIC_PREFIX} from "./source-refs.ts";

const HEAD_BYTES = 8192;

/** Metadata read directly from a checkout's Git directory. */
export interface SourceMetadata extends Pick<ParsedGitIndex, "resolveUndoEntries" | "cacheTreeOids"> {
  readonly layout: RepositoryLayout;
  readonly objectFormat: GitObjectFormat;
  readonly refs: readonly TransferRef[];
  readonly head: TransferHead;
  readonly index: TransferIndex;
  readonly indexBytes: Buffer | undefined;
  /** Equal across two reads if none of the metadata changed. */
  readonly fingerprint: string;
}

/** `root` is the canonical checkout folder; `control` is a private folder for running Git. */
export async function metadata(
  root: string,
  control: string,
  signal: AbortSignal,
  limits: TransferLimits,
): Promise<SourceMetadata> {
  checkNotAborted(signal);
  const layout = await layoutFor(root);
  const config = await readConfig(layout, control, signal);
  const refs = await readRefs(layout, config.format, limits);
  const headBytes = await stableBytes(join(layout.gitDir, "HEAD"), HEAD_BYTES);
  const indexBytes = await stableBytes(join(layout.gitDir, "index"), limits.maxIndexBytes, true);
  const {index, resolveUndoEntries, cacheTreeOids} = await readIndex(indexBytes, config.format, signal);
  const facts = [layout, config, [...refs.digests].sort(), sha256Hex(headBytes), index.sha256];
  return {
    layout,
    objectFormat: config.format,
    refs: refs.refs,
    head: readHead(headBytes, config.format, refs),
    index,
    indexBytes: indexBytes ?? undefined,
    resolveUndoEntries,
    cacheTreeOids,
    fingerprint: sha256Hex(JSON.stringify(facts)),
  };
}

function readHead(bytes: Buffer, format: GitObjectFormat, refs: SourceRefs): TransferHead {
  const text = decodeMetadata(bytes).trimEnd();
  if (text.startsWith(SYMBOLIC_PREFIX)) {
    const ref = text.slice(SYMBOLIC_PREFIX.length);
    return {kind: "symbolic", ref, oid: refs.resolve(ref) ?? null};
  }
  if (!oidPattern(format).test(text)) throw sourceError("INVALID_HEAD");
  return {kind: "detached", oid: text};
}

async function readIndex(bytes: Buffer | null, format: GitObjectFormat, signal: AbortSignal) {
  if (bytes === null) {
    const index: TransferIndex = {present: false, sha256: null, size: 0, version: null, entries: []};
    return {index, resolveUndoEntries: [], cacheTreeOids: []};
  }
  const steps = readGitIndex(bytes, format);
  const parsed = await runTimeSliced(steps, createTimeSlicer(), () => checkNotAborted(signal));
  const {version, entries, resolveUndoEntries, cacheTreeOids} = parsed;
  const index: TransferIndex = {
    present: true,
    sha256: sha256Hex(bytes),
    size: bytes.length,
    version,
    entries,
  };
  return {index, resolveUndoEntries, cacheTreeOids};
}
