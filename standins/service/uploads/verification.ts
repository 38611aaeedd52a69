/*
 * Decides whether the uploaded parts form the copy that the client declared. The checks go from
 * cheap to costly: the digests, then the manifest and its summary, and then the bundles, which Git
 * fetches into a new bare repository. The refs and files found there must equal the manifest's
 * lists. A bad copy is reported as an error value, and a good one is described by files that are
 * read from the repository on demand.
 */
import {createHash} from "node:crypto";
import {createReadStream} from "node:fs";
import {mkdir, readFile} from "node:fs/promises";
import {devNull} from "node:os";
import {join} from "node:path";
import {isDeepStrictEqual} from "node:util";
import type {FullProjectManifest} from "#shared/complete-copy/manifest-records.ts";
import {
  canonicalManifestJSON,
  summaryFromManifest,
  validateFullProjectManifest,
} from "#shared/complete-copy/project-manifest.ts";
import {runProcess} from "#shared/processes/run-process.ts";
import type {RepositoryFile} from "../workspace/repositories.ts";
import type {UploadSession, VerificationError} from "./upload-session.ts";

/**
 * Ten minutes, for each Git command separately.
 */
const GIT_TIMEOUT_MS = 600_000;

export interface VerifiedCopy {
  readonly workingCommit: string;
  readonly files: readonly RepositoryFile[];
  readonly withheld: readonly object[];
}

/**
 * The session already has the status "verifying" when this is called. A flaw in the copy is
 * returned as `error`, not thrown.
 */
export type Verifier = (
  session: UploadSession,
) => Promise<VerifiedCopy | {readonly error: VerificationError}>;

const invalid = (code: string, message: string) => ({error: {code, message}});

export const repositoryFolder = (session: UploadSession) => join(session.folder, "repository.git");

/** Checks only the digests, so the parts may hold any bytes. The resulting project has no files. */
export const verifyDigests: Verifier = async ({parts, request}) => {
  for (const part of parts) {
    // The file is hashed in slices of up to 1 MiB, so a large part is never held in memory whole.
    const hash = createHash("sha256");
    for await (const slice of createReadStream(part.file, {highWaterMark: 2 ** 20})) hash.update(slice);
    if (hash.digest("hex") !== part.sha256)
      return invalid("PART_CHECKSUM", `The ${part.name} part does not match its checksum.`);
  }
  // The loop has shown that the first file matches its declared digest, so comparing the two
  // declared digests is enough.
  if (parts[0]?.sha256 !== request.manifestSha256)
    return invalid("MANIFEST_INVALID", "The manifest does not match its checksum.");
  // Git is not consulted here, so there is no commit to name. The zeros only keep the 40-digit
  // form of a SHA-1 id.
  return {workingCommit: "0".repeat(40), files: [], withheld: []};
};

/** Checks the digests and the manifest, and fetches the bundles into an empty repository. */
export const verifyCopy: Verifier = async session => {
  const digests = await verifyDigests(session);
  if ("error" in digests) return digests;
  const manifest = parseManifest(await readFile(join(session.folder, "manifest"), "utf8"));
  if (!manifest) return invalid("MANIFEST_INVALID", "The manifest is not valid.");
  // The summary was used for the size limits before any data arrived, so it has to agree with the
  // real content.
  if (!isDeepStrictEqual(summaryFromManifest(manifest), session.request.summary))
    return invalid("MANIFEST_INVALID", "The summary does not match the manifest.");

  const folder = repositoryFolder(session);
  await mkdir(folder);
  // Any Git command that fails or runs out of time ends up in the catch, so the client sees one
  // code for every unreadable copy.
  try {
    await fetchBundles(session, manifest);
    if (!(await matchesManifest(folder, manifest)))
      return invalid("MANIFEST_INVALID", "The repository does not match the manifest.");
  } catch {
    return invalid("OBJECT_INVALID", "Git could not read the copy.");
  }
  return {
    workingCommit: manifest.working.commit,
    withheld: manifest.withheld,
    files: manifest.files.map(({path, mode, bytes, sha256, oid}) => ({
      path,
      mode,
      bytes,
      sha256,
      // The content is fetched at each call, so the repository has to outlive the verification.
      read: () => git(folder, "cat-file", "blob", oid),
    })),
  };
};

function parseManifest(text: string): FullProjectManifest | undefined {
  try {
    const manifest = validateFullProjectManifest(JSON.parse(text));
    // A valid manifest with other spacing or key order is refused too, so equal content has a
    // single text and a single digest.
    return canonicalManifestJSON(manifest) === text ? manifest : undefined;
  } catch {
    return undefined;
  }
}

async function fetchBundles(session: UploadSession, {head, refs, working}: FullProjectManifest) {
  const folder = repositoryFolder(session);
  // `--no-tags` stops Git from following tags by itself, so only the refs named in the refspecs
  // arrive.
  const fetch = (part: string, ...refspecs: string[]) =>
    git(folder, "fetch", "--quiet", "--no-tags", join(session.folder, part), ...refspecs);
  // The empty template keeps hooks and other template files out of the repository. The object
  // format is fixed so that ids are SHA-1 whatever Git's default is.
  await git(folder, "init", "--quiet", "--bare", "--template=", "--object-format=sha1");
  if (refs.length > 0) await fetch("history", "+refs/*:refs/*");
  // HEAD gets a ref of its own, which keeps its commit reachable even if no branch or tag contains
  // it.
  if (head.commit !== null) await fetch("history", "HEAD:refs/lumora/head");
  if (working.kind === "snapshot") await fetch("working", "refs/lumora/working:refs/lumora/working");
  // Runs last so that it covers the objects of all fetches.
  await git(folder, "fsck", "--strict", "--no-dangling");
}

async function matchesManifest(folder: string, manifest: FullProjectManifest): Promise<boolean> {
  // `filter(Boolean)` drops the empty piece after the last separator. Both sides are sorted, so
  // order does not matter in the comparison.
  const list = async (separator: string, ...args: string[]) =>
    (await git(folder, ...args)).toString().split(separator).filter(Boolean).sort();
  const refs = await list("\n", "for-each-ref", "--format=%(objectname) %(refname)");
  // With `-z` entries end in NUL and paths are not quoted, so unusual file names compare exactly.
  const entries = await list("\0", "ls-tree", "-r", "-z", manifest.working.commit);
  // Refs under `refs/lumora/` are left out because `fetchBundles` adds them itself. Entries look
  // like `100644 blob <oid>`, a tab and the path, so an entry of another type, such as a
  // submodule's `commit`, never matches.
  return isDeepStrictEqual(
    {refs: refs.filter(line => !line.includes(" refs/lumora/")), entries},
    {
      refs: manifest.refs.map(({oid, name}) => `${oid} ${name}`).sort(),
      entries: manifest.files.map(({mode, oid, path}) => `${mode} blob ${oid}\t${path}`).sort(),
    },
  );
}

/**
 * Runs Git without the system and user configuration, so results do not depend on the machine. Of
 * the environment only PATH is passed on, and automatic garbage collection is off. The output
 * stays a buffer because a blob can hold any bytes.
 */
export async function git(folder: string, ...args: string[]): Promise<Buffer> {
  const {code, stdout, stderr} = await runProcess("git", ["-c", "gc.auto=0", ...args], {
    cwd: folder,
    env: {PATH: process.env.PATH, GIT_CONFIG_NOSYSTEM: "1", GIT_CONFIG_GLOBAL: devNull},
    timeoutMs: GIT_TIMEOUT_MS,
    stdout: {},
    stderr: {maxBytes: 4096, truncate: true},
  });
  if (code !== 0) throw new Error(`git ${args[0]} failed: ${stderr}`);
  return stdout;
}
