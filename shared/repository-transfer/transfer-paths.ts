import {utf8Length} from "../bytes/strict-text.ts";
import {HIDDEN_CHARACTERS, isPortableName, UNSAFE_PATH_CHARACTERS} from "../paths/hostile-names.ts";
import {createPathTree, nameOf, type Place, valueAt} from "./path-tree.ts";
import {refuseTransfer} from "./transfer-errors.ts";

const MAX_PATH_BYTES = 4096;

const ASCII_ONLY = /^[\0-\x7f]*$/;

/** Folds case and Unicode normalisation, so that names which collide on some file system compare equal. */
export function fold(text: string): string {
  if (ASCII_ONLY.test(text)) return text.toLowerCase();
  return text.normalize("NFC").toLowerCase().toUpperCase().toLowerCase().normalize("NFC");
}

/** Validates and returns a relative path that is portable and does not enter Git metadata. */
export function validateTransferPath(value: unknown): string {
  if (!isSafeText(value)) refuseTransfer("INVALID_PATH", UNSAFE_PATH);
  if (!hasSafeParts(value)) refuseTransfer("INVALID_PATH", UNSAFE_PART);
  return value;
}

/** Returns the reason a path is unsafe, if any. */
export function unsafePathReason(text: string): string | undefined {
  if (!isSafeText(text)) return UNSAFE_PATH;
  return hasSafeParts(text) ? undefined : UNSAFE_PART;
}

const UNSAFE_PATH = "A source path is not a safe relative UTF-8 path.";
const UNSAFE_PART = "A source path cannot be represented safely in the sandbox.";

function isSafeText(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    utf8Length(value) <= MAX_PATH_BYTES &&
    value.isWellFormed() &&
    !UNSAFE_PATH_CHARACTERS.test(value)
  );
}

function hasSafeParts(path: string): boolean {
  return path
    .split("/")
    .every(part => isPortableName(part) && !HIDDEN_CHARACTERS.test(part) && fold(part) !== ".git");
}

/** A position in a tree, with totals cached so that they are not recomputed for each descendant. */
export interface TreePlace {
  readonly path: string;
  readonly bytes: number;
  readonly depth: number;
}

export const TOP: TreePlace = {path: "", bytes: 0, depth: 0};

/** Returns the position of a valid name in a folder. Only the total path length still needs checking. */
export function placeIn(folder: TreePlace, name: string): TreePlace {
  const prefix = folder.depth === 0 ? "" : `${folder.path}/`;
  const bytes = folder.bytes + (prefix === "" ? 0 : 1) + utf8Length(name);
  if (bytes > MAX_PATH_BYTES) refuseTransfer("INVALID_PATH", UNSAFE_PATH);
  return {path: prefix + name, bytes, depth: folder.depth + 1};
}

export type PathKind = "file" | "directory";

/** The paths of one tree. Rejects paths that would collide on some destination file system. */
export interface PathRegistry {
  add(path: unknown, kind: PathKind): string;
  /** Whether every parent folder of the path has been added. */
  hasFoldersOf(path: string): boolean;
}

export function pathRegistry(): PathRegistry {
  const tree = createPathTree<PathKind>(fold);
  return {
    add(value, kind) {
      const path = validateTransferPath(value);
      const branch = tree.add(path, (place, part, isLast) => {
        if (nameOf(place) !== part || (!isLast && valueAt(place) === "file")) refuseCollision();
      });
      if (branch.value !== undefined || (kind === "file" && branch.below !== undefined)) refuseCollision();
      branch.value = kind;
      return path;
    },
    hasFoldersOf(path) {
      let place: Place<PathKind> | undefined = tree.root;
      for (let slash = path.indexOf("/"), start = 0; slash !== -1; slash = path.indexOf("/", start)) {
        place = tree.down(place, path.slice(start, slash));
        if (place === undefined || valueAt(place) !== "directory") return false;
        start = slash + 1;
      }
      return true;
    },
  };
}

function refuseCollision(): never {
  refuseTransfer(
    "PATH_COLLISION",
    "Source paths collide by case, normalization, or file/directory identity.",
  );
}

/** Whether a value is a valid Git ref name and also a safe path. */
export function validRef(value: unknown): value is string {
  return (
    typeof value === "string" &&
    value.startsWith("refs/") &&
    !/\.\.|@\{|[\0-\x20\x7f~^:?*[\\]/.test(value) &&
    isSafeText(value) &&
    hasSafeParts(value) &&
    value.split("/").every(part => !part.startsWith(".") && !part.endsWith(".lock"))
  );
}
