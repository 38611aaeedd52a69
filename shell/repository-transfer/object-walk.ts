import {readFile} from "node:fs/promises";
import {join} from "node:path";
import type {GitObjectType} from "#shared/bytes/digests.ts";
import {
  parseGitObjectReferences,
  type TransferLimits,
} from "#shared/repository-transfer/repository-transfer.ts";
import {refuseTransfer} from "#shared/repository-transfer/transfer-errors.ts";
import type {TransferObject} from "#shared/repository-transfer/transfer-records.ts";
import {createTimeSlicer, runTimeSliced, type Steps} from "#shared/time-slicing.ts";
import {checkNotAborted} from "../git/sealed-git.ts";
import {ObjectReader} from "./object-reader.ts";
import type {SourceMetadata} from "./source-metadata.ts";

const QUEUED_PER_OBJECT = 32;

interface QueuedObject {
  readonly oid: string;
  /** Undefined accepts any type. */
  readonly type: GitObjectType | undefined;
}

export interface WalkedObjects {
  /** Sorted by object id. */
  readonly objects: readonly TransferObject[];
  readonly totalObjectBytes: number;
}

/** Stores each object reachable from the refs, HEAD and the index exactly once. */
export async function storeObjects(
  source: SourceMetadata,
  control: string,
  output: string,
  signal: AbortSignal,
  limits: TransferLimits,
): Promise<WalkedObjects> {
  const reader = new ObjectReader(control, source.layout.objects, source.objectFormat, signal);
  try {
    return await walk(source, reader, output, signal, limits);
  } finally {
    await reader.close();
  }
}

async function walk(
  source: SourceMetadata,
  reader: ObjectReader,
  output: string,
  signal: AbortSignal,
  limits: TransferLimits,
): Promise<WalkedObjects> {
  const queue = [...wantedFirst(source)];
  const read = new Map<string, TransferObject>();
  let totalObjectBytes = 0;
  // The queue grows during iteration.
  for (const {oid, type: expected} of queue) {
    checkNotAborted(signal);
    const known = read.get(oid);
    if (known !== undefined) {
      if (expected !== undefined && expected !== known.type)
        refuseTransfer("INVALID_GIT_OBJECT", "The object graph contains inconsistent types.");
      continue;
    }
    if (read.size === limits.maxObjects)
      refuseTransfer("LIMIT_EXCEEDED", "The Git object count exceeds the supported capacity.");
    const {body, ...object} = await reader.object(
      oid,
      output,
      limits,
      limits.maxTotalObjectBytes - totalObjectBytes,
    );
    const {type, size} = object;
    if (expected !== undefined && expected !== type)
      refuseTransfer("INVALID_GIT_OBJECT", "The object graph contains an invalid reference type.");
    read.set(oid, object);
    totalObjectBytes += size;
    if (type === "blob") continue;
    const stored = body ?? (await readFile(join(output, "objects", oid)));
    for (const reference of parseGitObjectReferences(type, stored, source.objectFormat))
      if (queue.push(reference) > limits.maxObjects * QUEUED_PER_OBJECT)
        refuseTransfer("LIMIT_EXCEEDED", "The Git reference graph exceeds the supported capacity.");
  }
  const objects = await runTimeSliced(sortedById(read.values()), createTimeSlicer(), () =>
    checkNotAborted(signal),
  );
  return {objects, totalObjectBytes};
}

/** Bucket sort by id prefix: a single large sort would block the event loop. */
function* sortedById(objects: Iterable<TransferObject>): Steps<readonly TransferObject[]> {
  const groups = Array.from({length: 256}, (): TransferObject[] => []);
  for (const object of objects) {
    groups[Number.parseInt(object.oid.slice(0, 2), 16)]?.push(object);
    yield;
  }
  const sorted: TransferObject[] = [];
  for (const group of groups) {
    sorted.push(...group.sort((a, b) => (a.oid < b.oid ? -1 : 1)));
    yield;
  }
  return sorted;
}

function* wantedFirst(source: SourceMetadata): Generator<QueuedObject> {
  for (const {oid} of source.refs) yield {oid, type: undefined};
  if (source.head.oid !== null) yield {oid: source.head.oid, type: "commit"};
  for (const {oid} of source.index.entries) yield {oid, type: "blob"};
  for (const {oid} of source.resolveUndoEntries) yield {oid, type: "blob"};
  for (const oid of source.cacheTreeOids) yield {oid, type: "tree"};
}
