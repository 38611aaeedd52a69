import {realpath} from "node:fs/promises";
import {remoteKind} from "#shell/git/github-remote.ts";
import {Failure} from "./failure.ts";
import type {Git} from "./git.ts";

const PROJECT_KEY = "tobble.project";

/** Returns the Git folder that all worktrees share. Throws outside a repository. */
export async function commonDirOf(git: Git): Promise<string> {
  const {code, stdout} = await git.run(["rev-parse", "--git-common-dir"]);
  if (code !== 0) throw new Failure("not-repository", "This folder is not a Git repository.");
  return realpath(stdout.toString().replace(/\n$/, ""));
}

export const readProject = (git: Git) => git.find(["config", "--local", "--get", PROJECT_KEY]);

/** Throws unless the current directory is in a connected checkout. */
export async function connectedRepository(git: Git) {
  const commonDir = await commonDirOf(git);
  const project = await readProject(git);
  if (!project) throw new Failure("not-connected", "This folder is not connected to a Lumora project.");
  return {commonDir, project};
}

/** Sets the project, or removes it if null. */
export async function writeProject(git: Git, project: string | null): Promise<void> {
  const change = project === null ? ["--unset-all", PROJECT_KEY] : ["--replace-all", PROJECT_KEY, project];
  const {code, stderr} = await git.run(["config", "--local", ...change]);
  if (code === 0) return;
  if (/could not lock config file.*File exists/.test(stderr))
    throw new Failure("busy", "Git's config file is busy.");
  throw new Failure("refused", "Git's config file could not be written.");
}

export async function assertGitHubOrigin(git: Git): Promise<void> {
  const values = async (key: string) => (await git.find(["config", "--get-all", key]))?.split("\n") ?? [];
  const [url, ...otherUrls] = await values("remote.origin.url");
  const kind = remoteKind(url, [...otherUrls, ...(await values("remote.origin.pushurl"))]);
  if (kind === "none") throw new Failure("no-origin", "This repository has no origin.");
  if (kind === "other")
    throw new Failure("not-github", "Origin is not on GitHub. Tobble sync supports GitHub only for now.");
}
