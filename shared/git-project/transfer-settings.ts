import {tmpdir} from "node:os";
import {isAbsolute} from "node:path";
import {IDENT} from "../import-identity.ts";

/** The only ref in a snapshot. */
export const GIT_PROJECT_REF = "refs/heads/lumora-import";

const MIB = 1024 * 1024;

/** The default limits of one operation, which are also the maximums. */
export const GIT_PROJECT_LIMITS = Object.freeze({
  files: 100_000,
  entries: 100_000,
  /** Per file. */
  fileBytes: 32 * MIB,
  /** In total, counting a blob once per path. */
  totalBytes: 256 * MIB,
  bundleBytes: 128 * MIB,
});

/** The limit on a pack's inflated commits and trees combined, and the default output limit of a Git run. */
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

/** Has a code and a fixed message, which never includes data from the project, the bundle or Git. */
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
  /** The timeout for the whole operation. */
  readonly timeoutMs?: number;
  /** The absolute path of the Git executable. */
  readonly gitPath?: string;
  /** Where the temporary repository is created. */
  readonly tempDirectory?: string;
  readonly signal?: AbortSignal;
}

/** The resolved settings of one operation. */
export interface GitProjectSettings {
  readonly limits: GitProjectLimits;
  readonly gitPath: string;
  readonly tempDirectory: string;
  readonly signal: AbortSignal | undefined;
  /** A `performance.now()` timestamp. */
  readonly deadline: number;
  /** Throws if the operation was cancelled or timed out. */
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

/** A fixed author, committer and timestamp, so that the same files always give the same commit. */
export const IDENTITY = `${IDENT} 0 +0000`;
export const MESSAGE = "Lumora reviewed working tree\n";

/** The only commit body that a snapshot may have for this tree. */
export function canonicalCommit(tree: string): string {
  return `tree ${tree}\nauthor ${IDENTITY}\ncommitter ${IDENTITY}\n\n${MESSAGE}`;
}
