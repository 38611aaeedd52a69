import type {Git} from "../git.ts";
import {configVariables} from "../git-environment.ts";
import {overNetwork} from "../origin.ts";

/** The remote's name in the configuration that only our own Git commands see. */
export const PUBLISH_REMOTE = "tobble-publish";

/** Keeps the user's settings from pushing other refs, running hooks or asking for a signature. */
const PUSH = ["push", "--quiet", "--no-verify", "--no-follow-tags", "--recurse-submodules=no", "--no-signed"];

/** Variables for Git that define `PUBLISH_REMOTE`. An explicit push URL is exempt from `pushInsteadOf`. */
export const remoteVariables = (url: string): Record<string, string> =>
  configVariables({
    [`remote.${PUBLISH_REMOTE}.url`]: url,
    [`remote.${PUBLISH_REMOTE}.pushurl`]: url,
  });

export interface BranchUpdate {
  readonly ref: string;
  /** The commit that the branch must still have. Undefined if it must not exist. */
  readonly from: string | undefined;
  /** Undefined to remove the branch. */
  readonly to?: string;
}

export async function pushBranches(
  git: Git,
  updates: readonly BranchUpdate[],
  timeoutMs: number,
): Promise<void> {
  const leases = updates.map(({ref, from = ""}) => `--force-with-lease=${ref}:${from}`);
  const refspecs = updates.map(({ref, to = ""}) => `${to}:${ref}`);
  await overNetwork(git, [...PUSH, ...leases, PUBLISH_REMOTE, ...refspecs], timeoutMs);
}
