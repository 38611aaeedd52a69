import {tmpdir} from "node:os";
import {isAbsolute} from "node:path";
import {IDENT} from "../import-identity.ts";

/** The one reference of every snapshot. */
export const GIT_PROJECT_REF = "refs/heads/lumora-import";

const MIB = 1024 * 1024;

/** The most that one operation takes, and what it takes unless told otherwise. */
export const GIT_PROJECT_LIMITS = Object.freeze({
  files: 100_000,
  entries: 100_000,
  /** Of one file. */
  fileBytes: 32 * MIB,
  /** Of all files, each path counted. */
  totalBytes: 256 * MIB,
  bundleBytes: 128 * MIB,
});

/** Inflated commits and trees of one pack, together; also what one Git run may write unless told otherwise. */
export const METADATA_BYTES = 32 * MIB;

const MAX_TIMEOUT_MS = 120_000;

export type GitProjectErrorCode =
  | "invalid-path"
  | "private-path"
  | "path-conflict"
  | "invalid-options"
  | "aborted"
  | "timeout"
  | "git-unavailable"
  | "git-failed"
  | "output-limit"
  | "invalid-entry"
  | "entry-limit"
  | "size-limit"
  | "bundle-limit"
  | "invalid-bundle"
  | "invalid-pack"
  | "object-limit"
  | "unsupported-delta"
  | "expansion-limit"
  | "invalid-commit"
  | "invalid-tree"
  | "unreachable-object"
  | "invalid-object"
  | "invalid-destination"
  | "destination-exists"
  | "destination-changed";

/** A refusal: one code and one fixed sentence, without anything from the project, the bundle or Git. */
export class GitProjectError extends Error {
  override readonly name = "GitProjectError";
  readonly code: GitProjectErrorCode;

  constructor(code: GitProjectErrorCode, message: string) {
    super(message);
    this.code = code;
  }
}

export function fail(code: GitProjectErrorCode, message: string): never {
  throw new GitProjectError(code, message);
}

export const cancelled = () => new GitProjectError("aborted", "Project transfer was cancelled.");
export const overdue = () => new GitProjectError("timeout", "Project transfer exceeded its time limit.");

export type GitProjectLimits = Readonly<Record<keyof typeof GIT_PROJECT_LIMITS, number>>;

export interface GitProjectOptions {
  /** Limits may only be lowered. */
  readonly limits?: Partial<GitProjectLimits>;
  /** For the whole operation. */
  readonly timeoutMs?: number;
  /** The Git program, as an absolute path. */
  readonly gitPath?: string;
  /** Where the private Git folder is made. */
  readonly tempDirectory?: string;
  readonly signal?: AbortSignal;
}

/** What holds for one operation, from its start to its end. */
export interface GitProjectSettings {
  readonly limits: GitProjectLimits;
  readonly gitPath: string;
  readonly tempDirectory: string;
  readonly signal: AbortSignal | undefined;
  /** On the clock of `performance.now()`. */
  readonly deadline: number;
  /** Ends the operation when it was cancelled or its time is over. */
  check(): void;
}

export function settings({
  limits: lowered = {},
  timeoutMs = MAX_TIMEOUT_MS,
  gitPath = "/usr/bin/git",
  tempDirectory = tmpdir(),
  signal,
}: GitProjectOptions = {}): GitProjectSettings {
  const limits = {...GIT_PROJECT_LIMITS, ...lowered};
  for (const [name, limit] of Object.entries(limits))
    if (!isLimit(name) || !Number.isSafeInteger(limit) || limit < 1 || limit > GIT_PROJECT_LIMITS[name])
      fail("invalid-options", "Project limits may only be reduced.");
  limits.files = limits.entries = Math.min(limits.files, limits.entries);
  if (
    !Number.isSafeInteger(timeoutMs) ||
    timeoutMs < 1 ||
    timeoutMs > MAX_TIMEOUT_MS ||
    !isAbsolute(gitPath) ||
    !isAbsolute(tempDirectory)
  )
    fail("invalid-options", "Invalid project transfer options.");

  const deadline = performance.now() + timeoutMs;
  const check = () => {
    if (signal?.aborted) throw cancelled();
    if (performance.now() >= deadline) throw overdue();
  };
  check();
  return {limits, gitPath, tempDirectory, signal, deadline, check};
}

function isLimit(name: string): name is keyof GitProjectLimits {
  return Object.hasOwn(GIT_PROJECT_LIMITS, name);
}

/** Author and committer of every snapshot, at the epoch: equal files make equal commits. */
export const IDENTITY = `${IDENT} 0 +0000`;
export const MESSAGE = "Lumora reviewed working tree\n";

/** The content of the only commit that may hold a tree. */
export function canonicalCommit(tree: string): string {
  return `tree ${tree}\nauthor ${IDENTITY}\ncommitter ${IDENTITY}\n\n${MESSAGE}`;
}
