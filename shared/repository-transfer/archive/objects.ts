import type {GitObjectFormat, GitObjectType} from "#shared/bytes/digests.ts";
import type {Steps} from "#shared/time-slicing.ts";
import {readReferences} from "../git-object-references.ts";
import {count, objectKeys, requireOid} from "../manifest-values.ts";
import type {LinkTarget} from "../symlink-graph.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import {isObjectType, type TransferObject} from "../transfer-records.ts";
import {keepContents} from "./kept-contents.ts";
import type {ValidationContext} from "./validation-context.ts";

/** An object listed in the manifest. Its type is unset until it has been read. */
export interface GraphObject {
  type: GitObjectType | undefined;
  /** Outgoing references in order, without duplicate parents. */
  references: readonly GraphReference[];
  /** The blob's contents as a symlink target; undefined if they are too long for one. */
  link: LinkTarget | undefined;
}

export interface GraphReference {
  /** Undefined when the archive does not list the object. */
  readonly object: GraphObject | undefined;
  readonly type: GitObjectType;
  /** The tree entry's name. */
  readonly name: string;
  readonly isLink: boolean;
}

export type ObjectGraph = ReadonlyMap<string, GraphObject>;

export interface ArchiveObjects {
  readonly objects: readonly TransferObject[];
  readonly totalObjectBytes: number;
  readonly graph: ObjectGraph;
}

/** The per-object budget of the history symlink check, which visits every tree entry. */
export const TREE_ENTRIES_PER_OBJECT = 32;

/** Reads every listed object, verifies its id, and keeps only what the graph checks need. */
export async function readObjects(
  listed: readonly unknown[],
  format: GitObjectFormat,
  {entries, limits, finish}: ValidationContext,
): Promise<ArchiveObjects> {
  const graph = await finish(allocateGraph(listed));
  const objects: TransferObject[] = [];
  let totalObjectBytes = 0;
  // Fail early: more entries would be rejected later anyway, and they dominate memory use.
  let treeEntriesLeft = TREE_ENTRIES_PER_OBJECT * limits.maxObjects;
  for (const value of listed) {
    const fields = objectKeys(value, ["oid", "type", "size"]);
    const oid = requireOid(fields.oid, format);
    const {type} = fields;
    const object = graph.get(oid);
    if (!isObjectType(type) || object === undefined || object.type !== undefined)
      refuseTransfer("INVALID_OBJECT", "Object metadata is invalid or duplicated.");
    const size = count(fields.size, limits.maxObjectBytes, "Object size");
    totalObjectBytes = count(totalObjectBytes + size, limits.maxTotalObjectBytes, "Total object bytes");

    const contents = await entries.read(`objects/${oid}`, {
      maximum: limits.maxObjectBytes,
      collect: type !== "blob",
      object: {type, format},
    });
    if (contents.size !== size || contents.digest !== oid)
      refuseTransfer("INVALID_OBJECT", "A Git object body does not match its original identity.");
    object.type = type;
    if (type === "blob")
      object.link = keepContents(contents, "Historical Git LFS pointer content is not yet supported.");
    else if (contents.bytes !== undefined)
      object.references = await finish(referencesOf(type, contents.bytes, format, graph, treeEntriesLeft));
    if (type === "tree") treeEntriesLeft -= object.references.length;
    objects.push(Object.freeze({oid, type, size}));
  }
  return {objects: Object.freeze(objects), totalObjectBytes, graph};
}

export function refuseExpansion(): never {
  refuseTransfer("LIMIT_EXCEEDED", "Historical tree expansion exceeds the explicit validation limit.");
}

/** Allocates all nodes up front, so that references can point at objects that have not been read yet. */
function* allocateGraph(listed: readonly unknown[]): Steps<ObjectGraph> {
  const graph = new Map<string, GraphObject>();
  for (const value of listed) {
    if (typeof value === "object" && value !== null && "oid" in value && typeof value.oid === "string")
      graph.set(value.oid, {type: undefined, references: [], link: undefined});
    yield;
  }
  return graph;
}

function* referencesOf(
  type: GitObjectType,
  bytes: Buffer,
  format: GitObjectFormat,
  graph: ObjectGraph,
  treeEntriesLeft: number,
): Steps<readonly GraphReference[]> {
  const references: GraphReference[] = [];
  const parents = new Set<GraphObject | undefined>();
  for (const reference of readReferences(type, bytes, format)) {
    yield;
    if (reference === undefined) continue;
    const object = graph.get(reference.oid);
    if (reference.source === "commit-parent") {
      if (parents.has(object)) continue;
      parents.add(object);
    }
    const isEntry = reference.source === "tree-entry";
    if (isEntry && references.length === treeEntriesLeft) refuseExpansion();
    references.push({
      object,
      type: reference.type,
      name: isEntry ? reference.name : "",
      isLink: isEntry && reference.mode === "120000",
    });
  }
  return references;
}
