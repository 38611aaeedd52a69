import {refuse} from "../export-errors.ts";
import {GitFailure} from "../export-git.ts";
import type {SourceGit} from "../export-records.ts";
import {findObjects} from "./object-stream.ts";

const KIB = 1024;

/** Counts the stash entries for the receipt. An unreadable reflog counts as one entry. */
export async function countStash(git: SourceGit): Promise<number> {
  const command = ["rev-list", "--walk-reflogs", "refs/stash", "--"];
  try {
    const {stdout} = await git(command, {streamed: true, failure: undefined});
    return Math.max(1, stdout.toString("latin1").match(/^[0-9a-f]{40}$/gm)?.length ?? 0);
  } catch (error) {
    if (error instanceof GitFailure) return 1;
    throw error;
  }
}

/** The disk usage of all objects reachable from `tips`. */
export async function carriedDiskUsage(git: SourceGit, tips: ReadonlySet<string>): Promise<number> {
  if (tips.size === 0) return 0;
  // Progress output keeps the idle timeout from firing.
  const command = ["rev-list", "--objects", "--disk-usage", "--progress=Counting objects", "--stdin"];
  const {stdout} = await git(command, {input: `${[...tips].join("\n")}\n`, streamed: true});
  return parseCount(stdout.toString("latin1").trim());
}

/** The size on disk of the source's whole object store. */
export async function countObjects(git: SourceGit): Promise<number> {
  const {stdout} = await git(["count-objects", "-v"]);
  const sizes = new Map(
    stdout
      .toString("latin1")
      .split("\n")
      .map(line => {
        const [key = "", value = ""] = line.split(": ");
        return [key, value];
      }),
  );
  const kibibytes = (key: string) => parseCount(sizes.get(key) ?? "0");
  return (kibibytes("size") + kibibytes("size-pack")) * KIB;
}

function parseCount(text: string): number {
  const value = Number(text);
  if (!/^\d+$/.test(text) || !Number.isSafeInteger(value)) refuse("REPOSITORY_DAMAGED");
  return value;
}

export async function missingOids(git: SourceGit, oids: readonly string[]): Promise<Set<string>> {
  const results = await findObjects(git, oids);
  const missing = new Set<string>();
  for (const [index, oid] of oids.entries()) {
    if (results[index] === `${oid} missing`) missing.add(oid);
    else if (results[index] !== `${oid} blob`) refuse("REPOSITORY_DAMAGED");
  }
  return missing;
}
