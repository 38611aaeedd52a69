import {existsSync} from "node:fs";
import {join} from "node:path";
import type {Git} from "../git.ts";

export interface Checkout {
  readonly topLevel: string;
  readonly gitDir: string;
  /** Shared by all worktrees. */
  readonly commonDir: string;
}

export async function locateCheckout(git: Git): Promise<Checkout> {
  const names = ["--show-toplevel", "--git-dir", "--git-common-dir"];
  const paths = await git.output(["rev-parse", "--path-format=absolute", ...names]);
  const [topLevel = "", gitDir = "", commonDir = ""] = paths.split("\n");
  return {topLevel, gitDir, commonDir};
}

/** Entries of the Git folder that exist while a multi-step command is unfinished. */
export const OPERATION_MARKERS = [
  "MERGE_HEAD",
  "CHERRY_PICK_HEAD",
  "REVERT_HEAD",
  "BISECT_LOG",
  "rebase-apply",
  "rebase-merge",
  "sequencer",
];

export async function isIdleOn(git: Git, {gitDir}: Checkout, branch: string): Promise<boolean> {
  if (OPERATION_MARKERS.some(name => existsSync(join(gitDir, name)))) return false;
  return (await git.find(["symbolic-ref", "--quiet", "HEAD"])) === `refs/heads/${branch}`;
}

/** Whether no tracked file has uncommitted changes. */
export const isClean = async (git: Git): Promise<boolean> =>
  !(await git.output(["status", "--porcelain", "--untracked-files=no", "--ignore-submodules=none"]));
