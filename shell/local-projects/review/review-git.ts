import {writeFile} from "node:fs/promises";
import {join} from "node:path";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import {runProcess} from "#shared/processes/run-process.ts";
import {ReviewError} from "#shell/git/review-errors.ts";
import {gitFlags, userEnvironment} from "#shell/git/sealed-git.ts";
import type {CapturedCore} from "./core-types.ts";
import {LIMITS} from "./limits.ts";

export interface ReviewRunOptions {
  readonly timeoutMs?: number;
  readonly maxBuffer?: number;
}

export interface ReviewRun {
  readonly stdout: Buffer;
}

/** An allowlist: none of these runs a repository's content filters. */
const COMMANDS: ReadonlySet<string> = new Set(["rev-parse", "symbolic-ref", "ls-files", "ls-tree"]);
const LISTING_ARGUMENTS: ReadonlySet<string> = new Set([
  "--stage",
  "--cached",
  "--others",
  "--exclude-standard",
  "--full-name",
  "-z",
  "--",
  ".",
]);

/** Throws unless the command and its arguments are allowlisted. */
export function assertAllowed(command: string, args: readonly string[]): void {
  if (!COMMANDS.has(command) || (command === "ls-files" && !args.every(arg => LISTING_ARGUMENTS.has(arg))))
    throw new ReviewError("REVIEW_UNAVAILABLE");
}

/**
 * Runs an allowlisted read-only Git command; no configuration can run programs, prompt, write or use the network.
 * `index` must be a private copy of the index, because Git may write to it.
 */
export async function runReviewCommand(
  root: string,
  command: string,
  args: readonly string[],
  {timeoutMs = LIMITS.timeoutMs, maxBuffer = LIMITS.outputBytes, index}: ReviewRunOptions & {index?: string},
): Promise<ReviewRun> {
  assertAllowed(command, args);
  const env: Record<string, string> = {
    ...userEnvironment(),
    GIT_TERMINAL_PROMPT: "0",
    GIT_OPTIONAL_LOCKS: "0",
    GIT_NO_LAZY_FETCH: "1",
    GIT_ALLOW_PROTOCOL: "",
    GIT_ATTR_NOSYSTEM: "1",
    LC_ALL: "C",
    ...(index === undefined ? {} : {GIT_INDEX_FILE: index}),
  };
  const output = {maxBytes: maxBuffer};
  const {code, stdout, failure} = await runProcess(
    "git",
    [...gitFlags, "-c", "core.untrackedCache=false", "-C", root, command, ...args],
    {env, timeoutMs, stdout: output, stderr: output},
  );
  if (failure !== undefined) throw new ReviewError("REVIEW_UNAVAILABLE", null);
  if (code !== 0) throw new ReviewError("REVIEW_UNAVAILABLE", code);
  return {stdout};
}

/**
 * Runs `action` with a temporary copy of the index that the review captured. Rejects a split index, which Git
 * rewrites even when it only reads it.
 */
export async function withCapturedIndex<Result>(
  {core, index}: CapturedCore,
  action: (index: string) => Promise<Result>,
): Promise<Result> {
  if (core.kind !== "git" || core.indexMode !== "standard") throw new ReviewError("REVIEW_UNAVAILABLE");
  const folder = await makePrivateFolder("tobble-review-index-");
  try {
    const copy = join(folder, "index");
    // A checkout without an index has nothing staged; Git treats a missing index as empty.
    if (index !== null) await writeFile(copy, index, {flag: "wx", mode: 0o600});
    return await action(copy);
  } finally {
    await removePrivateFolder(folder);
  }
}
