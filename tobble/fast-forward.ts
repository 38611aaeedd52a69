import {existsSync} from "node:fs";
import {join} from "node:path";
import {type Git, RAW_CHANGE} from "./git.ts";

/** Entries of the Git folder that exist while a multi-step command is unfinished. */
const OPERATION_MARKERS = [
  "MERGE_HEAD",
  "CHERRY_PICK_HEAD",
  "REVERT_HEAD",
  "BISECT_LOG",
  "rebase-apply",
  "rebase-merge",
  "sequencer",
];

/** An entry of `git check-attr -z filter`: a path and its value. */
const FILTER_ATTRIBUTE = /([^\0]+)\0filter\0([^\0]*)\0/g;

/**
 * Fast-forwards the checkout to `commit` if it is on `branch`, has no uncommitted changes to tracked files and no
 * operation in progress. Returns whether it moved.
 */
export async function fastForwardIfSafe(git: Git, branch: string, commit: string): Promise<boolean> {
  if (!(await isIdleOn(git, branch)) || !(await filtersSucceed(git, commit))) return false;
  // The filters may have taken a while.
  if (!(await isIdleOn(git, branch))) return false;

  // Git itself refuses to overwrite untracked files and edits made since the check; ignored files need the flag.
  const options = ["--quiet", "--ff-only", "--no-overwrite-ignore", "--no-autostash"];
  // A configured "ours" or "subtree" strategy overrides --ff-only and would create a merge commit.
  const merge = ["-c", `branch.${branch}.mergeOptions=`, "merge", "--strategy=recursive"];
  // An interrupted merge leaves a half-updated working tree, so it runs to its end even if this process is killed:
  // no signal, no timeout and no pipes that could break.
  const {code} = await git.run([...merge, ...options, commit], {
    signal: undefined,
    timeoutMs: null,
    stdout: undefined,
    stderr: undefined,
  });
  return code === 0;
}

async function isIdleOn(git: Git, branch: string): Promise<boolean> {
  const gitDir = await git.output(["rev-parse", "--absolute-git-dir"]);
  if (await git.output(["status", "--porcelain", "--untracked-files=no", "--ignore-submodules=none"]))
    return false;
  if (OPERATION_MARKERS.some(name => existsSync(join(gitDir, name)))) return false;
  // Checked last, to leave the least time for a branch switch.
  return (await git.find(["symbolic-ref", "--quiet", "HEAD"])) === `refs/heads/${branch}`;
}

/**
 * Runs the smudge filters of the incoming files without writing them. A filter that fails during the merge, such as
 * Git LFS without access to its server, would leave the working tree half updated.
 */
async function filtersSucceed(git: Git, commit: string): Promise<boolean> {
  const cwd = await git.output(["rev-parse", "--show-toplevel"]);
  const changes = await git.output(["diff-tree", "-r", "-z", "--diff-filter=d", "HEAD", commit], {cwd});
  const blobs = new Map([...changes.matchAll(RAW_CHANGE)].map(([, blob, path]) => [path, blob]));
  const attributes = await git.output(["check-attr", "--stdin", "-z", "filter"], {
    cwd,
    input: [...blobs.keys()].join("\0"),
  });
  const input = [...attributes.matchAll(FILTER_ATTRIBUTE)]
    .filter(([, , filter]) => filter !== "unspecified")
    .map(([, path]) => `${blobs.get(path)} ${path}\n`)
    .join("");
  if (!input) return true;
  return (await git.run(["cat-file", "--batch", "--filters"], {cwd, input, stdout: undefined})).code === 0;
}
