import {opendir, realpath} from "node:fs/promises";
import {join} from "node:path";
import type {RepositorySnapshot} from "#shared/bridge/local-projects.ts";
import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {validateGitProjectPath} from "#shared/git-project/git-project.ts";
import type {GitProjectExportOptions} from "../project-discovery.ts";
import {listRepositoryFiles} from "../review/repository-review.ts";
import {CHANGED, LIMITS} from "./snapshot-rules.ts";

const LISTING = {timeoutMs: 30_000, maxBuffer: 32 * 1024 * 1024};
const LISTED_PATHS = 4 * LIMITS.files;
const WALKED_ENTRIES = 2 * LIMITS.files;
const TOO_MANY_LISTED = "This checkout exceeds the Git snapshot file limit.";

export type PathExclusion = (relative: string) => string | null;

/** Returns a function that gives the reason a path is always excluded, or null if it may be copied. */
export function pathExclusion({
  validRelative,
  privateName,
  excludedDirectories,
}: Pick<GitProjectExportOptions, "validRelative" | "privateName" | "excludedDirectories">): PathExclusion {
  return relative => {
    if (!validRelative(relative)) return "Unsupported file paths";
    const isExcluded = (name: string) => privateName(name) || excludedDirectories.has(name.toLowerCase());
    if (relative.split("/").some(isExcluded)) return "Private files and generated folders";
    try {
      validateGitProjectPath(relative);
      return null;
    } catch {
      return "Unsupported or private file paths";
    }
  };
}

export interface CandidateOptions {
  readonly root: string;
  readonly repository: RepositorySnapshot;
  readonly exclusionOf: PathExclusion;
  /** Called for each entry that is excluded. */
  readonly exclude: (reason: string) => void;
  /** Throws if the operation was aborted. */
  readonly check: () => void;
  readonly isPastDeadline: () => boolean;
}

/** Lists the paths that a snapshot might include, sorted by UTF-16 code unit. */
export async function candidates(options: CandidateOptions): Promise<readonly string[]> {
  const {root, repository, check} = options;
  if (repository.kind === "folder") return (await walkFolder(options)).sort();
  const args = ["-z", "--cached", "--others", "--exclude-standard", "--", "."];
  const {stdout} = await listRepositoryFiles(root, args, LISTING);
  check();
  return decodeCandidates(stdout);
}

/** Parses NUL-terminated paths from Git. */
export function decodeCandidates(bytes: Uint8Array): readonly string[] {
  if (bytes.length === 0) return [];
  if (bytes.at(-1) !== 0) throw new Error("Git returned an incomplete file listing. Refresh the review.");
  const text = decodeStrictUtf8(bytes.subarray(0, -1));
  if (text === undefined)
    throw new Error("Git returned unsupported file names. Rename them before exporting.");
  const paths = text.split("\0");
  if (paths.includes("")) throw new Error("Git returned an invalid file listing. Refresh the review.");
  if (paths.length > LISTED_PATHS) throw new Error(TOO_MANY_LISTED);
  const different = isOrdered(paths) ? paths : [...new Set(paths.sort())];
  if (different.length > LIMITS.files) throw new Error(TOO_MANY_LISTED);
  return different;
}

/** Whether the paths are strictly ascending, as Git lists tracked files. */
function isOrdered(paths: readonly string[]): boolean {
  let previous = "";
  for (const path of paths) {
    if (path <= previous) return false;
    previous = path;
  }
  return true;
}

async function walkFolder({
  root,
  exclusionOf,
  exclude,
  check,
  isPastDeadline,
}: CandidateOptions): Promise<string[]> {
  const paths: string[] = [];
  let entries = 0;
  const walk = async (folder: string, prefix: string): Promise<void> => {
    check();
    if ((await realpath(folder)) !== folder) throw new Error(CHANGED);
    for await (const entry of await opendir(folder)) {
      check();
      if (++entries > WALKED_ENTRIES || isPastDeadline())
        throw new Error(
          "This folder exceeds the bounded Git snapshot review. Choose a smaller source folder.",
        );
      const path = prefix + entry.name;
      const exclusion = exclusionOf(path);
      if (exclusion !== null) exclude(exclusion);
      else if (entry.isSymbolicLink()) exclude("Symbolic links");
      else if (entry.isDirectory()) await walk(join(folder, entry.name), `${path}/`);
      else if (!entry.isFile()) exclude("Special files");
      else {
        paths.push(path);
        if (paths.length > LIMITS.files) throw new Error("This folder exceeds the Git snapshot file limit.");
      }
    }
  };
  await walk(root, "");
  return paths;
}
