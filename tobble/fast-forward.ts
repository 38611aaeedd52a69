import {existsSync} from "node:fs";
import {join} from "node:path";
import type {Git} from "./git.ts";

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

/**
 * Fast-forwards the checkout to `commit` if it is on `branch`, has no uncommitted changes to tracked files and no
 * operation in progress. Returns whether it moved.
 */
export async function fastForwardIfSafe(git: Git, branch: string, commit: string): Promise<boolean> {
  const gitDir = await git.output(["rev-parse", "--absolute-git-dir"]);
  if (await git.output(["status", "--porcelain", "--untracked-files=no", "--ignore-submodules=none"]))
    return false;
  if (OPERATION_MARKERS.some(name => existsSync(join(gitDir, name)))) return false;
  // Checked last, to leave the least time for a branch switch.
  if ((await git.find(["symbolic-ref", "--quiet", "HEAD"])) !== `refs/heads/${branch}`) return false;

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
