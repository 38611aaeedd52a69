import type {GitObjectType} from "#shared/bytes/digests.ts";
import type {Steps} from "#shared/time-slicing.ts";
import type {CacheTreeEntry} from "../index-extensions.ts";
import {type LinkTarget, linkText, validateLinkGraph} from "../symlink-graph.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import {placeIn, TOP, type TreePlace} from "../transfer-paths.ts";
import type {GraphObject, ObjectGraph} from "./objects.ts";
import {refuseExpansion, TREE_ENTRIES_PER_OBJECT} from "./objects.ts";
import type {RefsByName} from "./references.ts";

/** An object referenced from outside the object graph. */
export interface Root {
  readonly oid: string;
  /** Undefined if any type is allowed. */
  readonly type: GitObjectType | undefined;
}

/** Validates that the archive contains exactly the objects reachable from the roots. */
export function* checkReachability(graph: ObjectGraph, roots: Iterable<Root>): Steps {
  const reached = new Set<GraphObject>();
  const waiting: GraphObject[] = [];
  const visit = (object: GraphObject | undefined, type: GitObjectType | undefined) => {
    if (object === undefined) refuseTransfer("MISSING_OBJECT", "The original Git graph is incomplete.");
    if (type !== undefined && object.type !== type)
      refuseTransfer("INVALID_OBJECT", "A Git object has the wrong referenced type.");
    if (reached.has(object)) return;
    reached.add(object);
    waiting.push(object);
  };
  for (const {oid, type} of roots) {
    visit(graph.get(oid), type);
    yield;
  }
  for (let object = waiting.pop(); object !== undefined; object = waiting.pop())
    for (const reference of object.references) {
      visit(reference.object, reference.type);
      yield;
    }
  if (reached.size !== graph.size)
    refuseTransfer(
      "INVALID_OBJECT",
      "The archive contains objects outside the declared reachable graph and index.",
    );
}

/** A tree at one of the paths where it can be checked out. */
interface PlacedTree {
  readonly tree: GraphObject;
  readonly folder: TreePlace;
}

/**
 * Validates that the symlinks of every tree that could be checked out stay inside the project. A shared subtree is
 * walked once per root, because a symlink's safety depends on its path.
 */
export function* checkHistoryLinks(
  graph: ObjectGraph,
  refs: RefsByName,
  cacheTreeEntries: readonly CacheTreeEntry[],
  maxObjects: number,
): Steps {
  let left = TREE_ENTRIES_PER_OBJECT * maxObjects;
  const walk = function* (root: PlacedTree): Steps {
    const links = new Map<string, string>();
    const waiting = [root];
    for (let next = waiting.pop(); next !== undefined; next = waiting.pop())
      for (const {object, type, name, isLink} of next.tree.references) {
        if (left-- === 0) refuseExpansion();
        const place = placeIn(next.folder, name);
        if (object !== undefined && type === "tree") waiting.push({tree: object, folder: place});
        if (isLink) links.set(place.path, textOf(object?.link, place.depth, "A historical"));
        yield;
      }
    yield* validateLinkGraph(links);
  };

  const atTop = new Set<GraphObject>();
  for (const {oid} of refs.values()) {
    const object = graph.get(oid);
    if (object?.type === "tree") atTop.add(object);
  }
  for (const {type, references} of graph.values()) {
    // The first reference is a commit's tree or a tag's target.
    const first = type === "commit" || type === "tag" ? references[0]?.object : undefined;
    if (first?.type === "tree") atTop.add(first);
    yield;
  }
  for (const tree of atTop) yield* walk({tree, folder: TOP});

  for (const {path, oid} of cacheTreeEntries) {
    const tree = graph.get(oid);
    if (tree === undefined || (path === "" && atTop.has(tree))) continue;
    yield* walk({tree, folder: path === "" ? TOP : path.split("/").reduce(placeIn, TOP)});
  }
}

/** Validates the symlinks of each stage of the index entries or the resolve-undo entries. */
export function* checkIndexLinks(
  graph: ObjectGraph,
  entries: Iterable<{path: string; mode: string; oid: string; stage: number}>,
  kind: "An indexed" | "A resolve-undo",
): Steps {
  const stages = new Map<number, Map<string, string>>();
  for (const {path, mode, oid, stage} of entries) {
    if (mode !== "120000") continue;
    const links = stages.get(stage) ?? new Map<string, string>();
    links.set(path, textOf(graph.get(oid)?.link, path.split("/").length, kind));
    stages.set(stage, links);
    yield;
  }
  for (const links of stages.values()) yield* validateLinkGraph(links);
}

function textOf(link: LinkTarget | undefined, depth: number, kind: string): string {
  if (link === undefined) refuseTransfer("UNSAFE_SYMLINK", `${kind} symlink target is too large.`);
  return linkText(link, depth - 1);
}
