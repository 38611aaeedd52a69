import {decodeStrictUtf8} from "../bytes/strict-text.ts";
import {UNSAFE_PATH_CHARACTERS} from "../paths/hostile-names.ts";
import type {Steps} from "../time-slicing.ts";
import {type Branch, createPathTree, type Place, partAt, valueAt} from "./path-tree.ts";
import {type RepositoryTransferErrorCode, refuseTransfer} from "./transfer-errors.ts";
import {fold, unsafePathReason} from "./transfer-paths.ts";

export const MAX_LINK_BYTES = 4096;
const MAX_EXPANSIONS = 40;

/** Contents parsed as a symlink target, independent of the symlink's location. */
export interface LinkTarget {
  readonly text: string;
  /** How many levels the parsed part climbs above the symlink's folder. */
  readonly climb: number;
  /** Why it is not a valid target. Parsing stopped there. */
  readonly flaw?: {readonly code: RepositoryTransferErrorCode; readonly message: string};
}

/** Most files are not valid targets. They share these objects to save memory. */
const unsafe = (message: string): LinkTarget => ({
  text: "",
  climb: 0,
  flaw: {code: "UNSAFE_SYMLINK", message},
});
const TOO_LONG = unsafe("A symlink target exceeds the supported path size.");
const NOT_TEXT = unsafe("Invalid UTF-8 is not supported.");
const NOT_INTERNAL = unsafe("Symlinks must have internal relative targets.");

export function readLinkTarget(bytes: Uint8Array): LinkTarget {
  if (bytes.length > MAX_LINK_BYTES) return TOO_LONG;
  const text = decodeStrictUtf8(bytes);
  if (text === undefined) return NOT_TEXT;
  if (text === "" || text.startsWith("/") || UNSAFE_PATH_CHARACTERS.test(text)) return NOT_INTERNAL;
  let climb = 0;
  let depth = 0;
  for (const part of text.split("/")) {
    if (part === "" || part === ".") continue;
    depth += part === ".." ? -1 : 1;
    climb = Math.max(climb, -depth);
    const message = part === ".." ? undefined : unsafePathReason(part);
    if (message !== undefined) return {text, climb, flaw: {code: "INVALID_PATH", message}};
  }
  return {text, climb};
}

/** Returns the target of a symlink `depth` folders deep; throws if it is invalid or escapes the project root. */
export function linkText({text, climb, flaw}: LinkTarget, depth: number): string {
  if (climb > depth) refuseTransfer("UNSAFE_SYMLINK", "A symlink escapes the project root.");
  if (flaw !== undefined) refuseTransfer(flaw.code, flaw.message);
  return text;
}

/** A location `beyond` segments below a tree position, where there can be no further symlinks. */
interface Position {
  readonly place: Place<string>;
  readonly beyond: number;
}

/**
 * Validates that no symlink in a tree escapes the root or forms a cycle when resolved through the others on a
 * case-insensitive file system. `links` maps each symlink's path to its target.
 */
export function* validateLinkGraph(links: ReadonlyMap<string, string>): Steps {
  const tree = createPathTree<string>(fold);
  /** Memoises where intermediate symlinks resolve to, and how many expansions that takes. */
  const ends = new Map<Branch<string>, {readonly position: Position; readonly expansions: number}>();
  let expansions = 0;

  const walk = (from: Position, path: string): Position => {
    let {place, beyond} = from;
    let start = 0;
    while (start <= path.length) {
      const part = partAt(path, start);
      start += part.length + 1;
      if (part === "" || part === ".") continue;
      if (part === "..") {
        if (beyond > 0) beyond--;
        else
          place =
            tree.up(place) ?? refuseTransfer("UNSAFE_SYMLINK", "A symlink chain escapes the project root.");
        continue;
      }
      const next = beyond === 0 ? tree.down(place, part) : undefined;
      if (next === undefined) {
        beyond++;
        continue;
      }
      const target = valueAt(next);
      if (target === undefined) place = next;
      else ({place, beyond} = follow(next.branch, target, place));
    }
    return {place, beyond};
  };

  const follow = (link: Branch<string>, target: string, folder: Place<string>): Position => {
    const known = ends.get(link);
    const before = expansions;
    expansions += known?.expansions ?? 1;
    if (expansions > MAX_EXPANSIONS)
      refuseTransfer("UNSAFE_SYMLINK", "Cyclic or excessively deep symlink chains are unsupported.");
    if (known !== undefined) return known.position;
    const position = walk({place: folder, beyond: 0}, target);
    if (before >= 0) ends.set(link, {position, expansions: expansions - before});
    return position;
  };

  for (const [path, target] of links) {
    tree.add(path).value = target;
    yield;
  }
  for (const path of links.keys()) {
    // Resolving the symlink's own path follows it once, which does not count as an expansion.
    expansions = -1;
    walk({place: tree.root, beyond: 0}, path);
    yield;
  }
}
