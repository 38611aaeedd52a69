import {utf8Length} from "../bytes/strict-text.ts";

/** The format of a complete copy: a manifest, a Git bundle of the history, and another of the working files. */
export const FULL_PROJECT_FORMAT = "git-history-v1";

/** The ref that points at the commit created from the working files. */
export const WORKING_REF = "refs/lumora/working";

export const ALLOWED_REF_PREFIXES: readonly string[] = ["refs/heads/", "refs/tags/", "refs/remotes/"];

export type FullProjectPartName = "manifest" | "working" | "history";

export const FULL_PROJECT_PART_FILES: Readonly<Record<FullProjectPartName, string>> = {
  manifest: "manifest.json",
  history: "history.bundle",
  working: "working.bundle",
};

/** The order in which parts are declared and uploaded, smallest first. */
export const FULL_PROJECT_PART_ORDER: readonly FullProjectPartName[] = ["manifest", "working", "history"];

export interface FullProjectLimits {
  readonly maxFiles: number;
  readonly maxTreeBytes: number;
  readonly maxRefs: number;
}

export const FULL_PROJECT_DEFAULT_LIMITS: FullProjectLimits = {
  maxFiles: 250_000,
  maxTreeBytes: 8_000_000_000,
  maxRefs: 100_000,
};

export const MAX_CARRIED_REF_BYTES = 255;
export const MAX_REF_NOT_CARRIED_BYTES = 4096;
const MAX_PATH_BYTES = 4096;

export type FullProjectErrorCode =
  | "MANIFEST_INVALID"
  | "PATH_UNSUPPORTED"
  | "TOO_MANY_FILES"
  | "TREE_TOO_LARGE"
  | "CREDENTIAL_FILE_PRESENT"
  | "OBJECT_INVALID";

export type FullProjectErrorDetails =
  | {readonly path: string}
  | {readonly count: number; readonly max: number}
  | {readonly bytes: number; readonly max: number};

/** A manifest, path or object is not valid in a complete copy. */
export class FullProjectError extends Error {
  override readonly name = "FullProjectError";
  readonly code: FullProjectErrorCode;
  declare readonly details?: FullProjectErrorDetails;

  constructor(code: FullProjectErrorCode, message: string, details?: FullProjectErrorDetails) {
    super(message);
    this.code = code;
    if (details !== undefined) this.details = details;
  }
}

const CONTROL_CHARACTER = /[\0-\x1f\x7f]/;
/** An empty segment, ".", "..", or a name that some file systems treat as ".git". */
const UNSAFE_SEGMENT = /(?:^|\/)(?:\.{0,2}|(?:\.git|git~[0-9]+)[. ]*)(?:\/|$)/i;

/** Whether a value is a string without control characters and within `maxBytes` of UTF-8. */
export function isPlainText(value: unknown, maxBytes: number): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    !CONTROL_CHARACTER.test(value) &&
    value.isWellFormed() &&
    utf8Length(value) <= maxBytes
  );
}

export function isFullProjectPath(path: unknown): path is string {
  return isPlainText(path, MAX_PATH_BYTES) && !UNSAFE_SEGMENT.test(path);
}

/** Returns the path if it is valid in a complete copy; throws otherwise. */
export function validateFullProjectPath(path: unknown): string {
  if (isFullProjectPath(path)) return path;
  const details = typeof path === "string" && path.length <= MAX_PATH_BYTES ? {path} : undefined;
  throw new FullProjectError("PATH_UNSUPPORTED", "A file path in this project is not supported.", details);
}

/**
 * Given files sorted by path, yields each [parent, child] pair in which one file's path is a folder of the
 * other's. Comparing neighbours is not enough ("a.b" sorts between "a" and "a/b"), so `outer` is a stack of the
 * earlier files whose paths are prefixes of the current one.
 */
export function* fileFolderConflicts<File extends {readonly path: string}>(
  files: Iterable<File>,
): Generator<readonly [outer: File, inner: File]> {
  const outer: File[] = [];
  for (const file of files) {
    while (outer.length > 0 && !file.path.startsWith(outer.at(-1)?.path ?? "")) outer.pop();
    for (const other of outer) if (file.path[other.path.length] === "/") yield [other, file];
    outer.push(file);
  }
}

/** Whether a ref name has an allowed prefix, follows Git's naming rules and is within the length limit. */
export function validRefName(name: unknown, prefixes = ALLOWED_REF_PREFIXES): name is string {
  return (
    isPlainText(name, MAX_CARRIED_REF_BYTES) &&
    prefixes.some(prefix => name.startsWith(prefix) && name.length > prefix.length) &&
    !/[ ~^:?*[\\]|\.\.|@\{|[/.]$/.test(name) &&
    name.split("/").every(part => part !== "" && !part.startsWith(".") && !part.endsWith(".lock"))
  );
}

/** Whether a name may appear in the list of omitted refs. Looser, because it is never used as a ref. */
export function validRefNotCarriedName(name: unknown): name is string {
  return isPlainText(name, MAX_REF_NOT_CARRIED_BYTES) && /^refs\/./s.test(name);
}

export const isObjectId = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{40}$/.test(value);

/** A carried ref's object, and its final target after peeling nested tags. */
export interface PeeledRef {
  readonly oid: string;
  readonly peeled: string;
  readonly peeledType: string;
}

/**
 * The tips whose ancestry the commit count covers. Client and service must count from the same tips, so the caller
 * peels each ref fully: refs that end in a tree or blob are carried but contribute no commits.
 */
export function commitCountInputs(refs: readonly PeeledRef[], headCommit: string | null): string[] {
  const commits = new Set<string>();
  for (const {oid, peeled, peeledType} of refs) {
    if (!["commit", "tree", "blob"].includes(peeledType))
      throw new FullProjectError(
        "OBJECT_INVALID",
        "A ref's object is not fully peeled to a commit, tree or blob.",
      );
    if (peeledType !== "commit") continue;
    const commit = peeled || oid;
    if (!isObjectId(commit))
      throw new FullProjectError("OBJECT_INVALID", "A ref names an invalid object id.");
    commits.add(commit);
  }
  if (headCommit !== null) {
    if (!isObjectId(headCommit))
      throw new FullProjectError("OBJECT_INVALID", "HEAD names an invalid object id.");
    commits.add(headCommit);
  }
  return [...commits].sort();
}
