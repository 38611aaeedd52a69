import {isWellFormedText, utf8Length} from "../bytes/strict-text.ts";

/** The form of a complete copy: a manifest, the history as a Git bundle, the working files as another. */
export const FULL_PROJECT_FORMAT = "git-history-v1";

/** The ref under which a copy holds the commit made of the working files. */
export const WORKING_REF = "refs/lumora/working";

export const ALLOWED_REF_PREFIXES: readonly string[] = ["refs/heads/", "refs/tags/", "refs/remotes/"];

export type FullProjectPartName = "manifest" | "working" | "history";

export const FULL_PROJECT_PART_FILES: Readonly<Record<FullProjectPartName, string>> = {
  manifest: "manifest.json",
  history: "history.bundle",
  working: "working.bundle",
};

/** The order in which parts are described and sent: small ones first. */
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

/** Why a manifest, a path or an object does not fit a complete copy. */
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
/** An empty segment, ".", "..", or a spelling that some disks take for ".git". */
const UNSAFE_SEGMENT = /(?:^|\/)(?:\.{0,2}|(?:\.git|git~[0-9]+)[. ]*)(?:\/|$)/i;

/** Whether a text is free of control characters and fits into so many bytes of UTF-8. */
export function isPlainText(value: unknown, maxBytes: number): value is string {
  return (
    typeof value === "string" &&
    value !== "" &&
    !CONTROL_CHARACTER.test(value) &&
    isWellFormedText(value) &&
    utf8Length(value) <= maxBytes
  );
}

export function isFullProjectPath(path: unknown): path is string {
  return isPlainText(path, MAX_PATH_BYTES) && !UNSAFE_SEGMENT.test(path);
}

/** Answers a path that a complete copy can hold, and refuses every other value. */
export function validateFullProjectPath(path: unknown): string {
  if (isFullProjectPath(path)) return path;
  const details = typeof path === "string" && path.length <= MAX_PATH_BYTES ? {path} : undefined;
  throw new FullProjectError("PATH_UNSUPPORTED", "A file path in this project is not supported.", details);
}

/**
 * Finds files, sorted by their paths, that would lie inside another one, and answers each with that other before it.
 * "a.b" sorts between "a" and "a/b", so the neighbour alone does not tell: `outer` keeps the earlier files whose paths
 * the current one begins with.
 */
export function* filesInFiles<File extends {readonly path: string}>(
  files: Iterable<File>,
): Generator<readonly [outer: File, inner: File]> {
  const outer: File[] = [];
  for (const file of files) {
    while (outer.length > 0 && !file.path.startsWith(outer.at(-1)?.path ?? "")) outer.pop();
    for (const other of outer) if (file.path[other.path.length] === "/") yield [other, file];
    outer.push(file);
  }
}

/** Whether a name can be a carried ref below one of the prefixes, by Git's own rules and the copy's length. */
export function validRefName(name: unknown, prefixes = ALLOWED_REF_PREFIXES): name is string {
  return (
    isPlainText(name, MAX_CARRIED_REF_BYTES) &&
    prefixes.some(prefix => name.startsWith(prefix) && name.length > prefix.length) &&
    !/[ ~^:?*[\\]|\.\.|@\{|[/.]$/.test(name) &&
    name.split("/").every(part => part !== "" && !part.startsWith(".") && !part.endsWith(".lock"))
  );
}

/** Whether a name can stand in the list of refs that stay behind. It never leaves the computer as a ref. */
export function validRefNotCarriedName(name: unknown): name is string {
  return isPlainText(name, MAX_REF_NOT_CARRIED_BYTES) && /^refs\/./s.test(name);
}

export const isObjectId = (value: unknown): value is string =>
  typeof value === "string" && /^[0-9a-f]{40}$/.test(value);

/** A carried ref's object and what it finally names, tags of tags followed to their end. */
export interface PeeledRef {
  readonly oid: string;
  readonly peeled: string;
  readonly peeledType: string;
}

/**
 * The commits whose ancestry a copy's commit count covers. Both ends must count from the same ones, which is
 * why the caller peels each ref fully: refs that end in a tree or a blob are carried but hold no commits.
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
