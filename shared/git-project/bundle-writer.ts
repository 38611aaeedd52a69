/*
 * Builds a bundle by streaming the caller's files into Git and having Git pack the commit. A
 * generator checks, copies and hashes one entry at a time as its output is consumed, and records
 * it in a list shared with the main function. That list is complete only after fast-import has
 * finished, so sorting and summing come later. The finished bundle is then read back and passes
 * through the same inspection as an import before it is returned.
 */
import {createHash} from "node:crypto";
import {readFile, stat} from "node:fs/promises";
import {join} from "node:path";
import type {GitProjectFile} from "../bridge/local-projects.ts";
import {gitObjectHasher} from "../bytes/digests.ts";
import {compareUtf8} from "../bytes/strict-text.ts";
import {createTimeSlicer, digestTimeSliced} from "../time-slicing.ts";
import {inspectBundle} from "./bundle-inspector.ts";
import {isolated, QUIET_OUTPUT_BYTES} from "./isolated-git.ts";
import {pathRegistry} from "./project-paths.ts";
import {
  fail,
  GIT_PROJECT_REF,
  type GitProjectOptions,
  type GitProjectSettings,
  IDENTITY,
  MESSAGE,
  settings,
} from "./transfer-settings.ts";

export interface GitProjectEntry {
  readonly path: string;
  readonly mode: GitProjectFile["mode"];
  readonly bytes: Uint8Array;
}

export type GitProjectEntries = Iterable<GitProjectEntry> | AsyncIterable<GitProjectEntry>;

export interface GitProjectBundle {
  readonly bundle: Buffer;
  readonly commit: string;
  readonly tree: string;
  /** SHA-256 of the bundle. */
  readonly digest: string;
  readonly totalBytes: number;
  /** Sorted bytewise by path. */
  readonly files: readonly GitProjectFile[];
}

/**
 * Writes files as a single-commit bundle. The same files give the same commit in any order. The result is
 * validated as an import would validate it.
 */
export async function createGitProjectBundle(
  entries: GitProjectEntries,
  options?: GitProjectOptions,
): Promise<GitProjectBundle> {
  const config = settings(options);
  if (!isIterable(entries)) fail("invalid-entry", "Project files must be iterable.");
  return await isolated(config, async ({root, git}) => {
    const files: GitProjectFile[] = [];
    const input = importCommands(entries, files, config);
    // Depth 0 keeps fast-import from storing files as deltas, a form the inspector refuses in a
    // bundle.
    await git(["fast-import", "--quiet", "--date-format=raw", "--depth=0"], {
      input,
      maxOutput: QUIET_OUTPUT_BYTES,
    });
    files.sort((a, b) => compareUtf8(a.path, b.path));
    // Two ids of 40 digits with a newline each make 82 bytes, so 100 is enough.
    const names = await git(["rev-parse", GIT_PROJECT_REF, `${GIT_PROJECT_REF}^{tree}`], {maxOutput: 100});
    const [, commit, tree] = /^([0-9a-f]{40})\n([0-9a-f]{40})$/.exec(names.toString("latin1").trim()) ?? [];
    if (commit === undefined || tree === undefined)
      fail("git-failed", "Git returned an invalid project identity.");

    const file = join(root, "project.bundle");
    await git(["bundle", "create", "--version=2", "--quiet", file, GIT_PROJECT_REF], {
      maxOutput: QUIET_OUTPUT_BYTES,
    });
    // The size is checked on disk so that an oversized bundle is not read into memory.
    if ((await stat(file)).size > config.limits.bundleBytes)
      fail("bundle-limit", "The Git project bundle is too large.");
    const bundle = await readFile(file);
    await inspectBundle(bundle, config);
    return {
      bundle,
      commit,
      tree,
      digest: await digestTimeSliced(createHash("sha256"), bundle, createTimeSlicer()),
      totalBytes: files.reduce((sum, {size}) => sum + size, 0),
      files,
    };
  });
}

function isIterable(entries: unknown): boolean {
  // Arrays, sets and generators pass; a plain string is refused although it can be iterated.
  return (
    typeof entries === "object" &&
    entries !== null &&
    (Symbol.iterator in entries || Symbol.asyncIterator in entries)
  );
}

/** Generates the `git fast-import` stream lazily, appending each file to `files`. */
async function* importCommands(
  entries: GitProjectEntries,
  files: GitProjectFile[],
  {limits, check}: GitProjectSettings,
): AsyncGenerator<string | Uint8Array> {
  const slicer = createTimeSlicer();
  const register = pathRegistry();
  let totalBytes = 0;
  // The data command takes a byte count, while length counts UTF-16 units, so the message must
  // stay ASCII.
  yield `commit ${GIT_PROJECT_REF}\nauthor ${IDENTITY}\ncommitter ${IDENTITY}\ndata ${MESSAGE.length}\n${MESSAGE}`;
  for await (const entry of entries) {
    check();
    if (files.length >= limits.files) fail("entry-limit", "The project contains too many files.");
    if (!(entry?.bytes instanceof Uint8Array) || (entry.mode !== "100644" && entry.mode !== "100755"))
      fail("invalid-entry", "Only regular project files are supported.");
    const {path, mode} = entry;
    const size = entry.bytes.length;
    register(path);
    totalBytes += size;
    // Both limits are checked before the copy below, so an oversized entry is not duplicated in
    // memory.
    if (size > limits.fileBytes || totalBytes > limits.totalBytes)
      fail("size-limit", "Project file data exceeds the transfer limit.");

    // Copy now: the caller may mutate its bytes while Git is still reading.
    const command = Buffer.from(`M ${mode} inline ${quotedPath(path)}\ndata ${size}\n`);
    const piece = Buffer.concat([command, entry.bytes, Buffer.from("\n")]);
    // A view of the copy without the command and the final newline, so the hashes describe the
    // same bytes that Git receives.
    const bytes = piece.subarray(command.length, -1);
    files.push({
      path,
      mode,
      size,
      oid: await digestTimeSliced(gitObjectHasher("blob", size, "sha1"), bytes, slicer),
      sha256: await digestTimeSliced(createHash("sha256"), bytes, slicer),
    });
    yield piece;
  }
  yield "\ndone\n";
}

/** Quotes a path so that fast-import cannot interpret any of it as a command. */
export function quotedPath(path: string): string {
  // Every byte becomes a three-digit octal escape, so quotes, newlines and backslashes lose their
  // meaning. The letter a is byte 97 and becomes \141; a newline is byte 10, octal 12, and is
  // padded to \012 because Git expects three digits.
  const digits = Array.from(Buffer.from(path), byte => `\\${byte.toString(8).padStart(3, "0")}`);
  return `"${digits.join("")}"`;
}
