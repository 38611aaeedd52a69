import {devNull} from "node:os";
import {GITHUB_HOSTS, isGitHubUrl} from "#shell/git/github-remote.ts";
import {asFailure, Failure} from "../failure.ts";
import {createGit, type Git} from "../git.ts";
import {configVariables} from "../git-environment.ts";
import {listRemote} from "../origin.ts";

/** The remote's name in the configuration that only our own Git commands see. */
export const PUBLISH_REMOTE = "tobble-publish";

/** The app's relay, which serves a private repository that was created with Lumora. */
const RELAY_URL = /^https:\/\/[^/]+\/api\/tobble\/github\/repositories\/\d+\.git$/;
const REPOSITORY_PATH = /[:/]([^:/]+\/[^:/]+?)\/?$/;

/** How Git reports that GitHub refused an anonymous request: the repository is private, or does not exist. */
const CREDENTIALS_WANTED = `could not read Username for 'https://${GITHUB_HOSTS.web}'`;

const PUBLIC = "This repository is public, so unpublished work stays on this computer.";
const UNCONFIRMED = "Couldn't confirm the repository is private, so unpublished work stays on this computer.";

/** Keeps Git from using any of the user's credentials. */
const ANONYMOUS = {
  // Has no .netrc.
  HOME: devNull,
  XDG_CONFIG_HOME: undefined,
  GIT_ASKPASS: undefined,
  SSH_ASKPASS: undefined,
  // Without it, anyone on the network could answer for GitHub.
  GIT_SSL_NO_VERIFY: undefined,
  GIT_CONFIG_GLOBAL: devNull,
  GIT_CONFIG_SYSTEM: devNull,
  GIT_CONFIG_NOSYSTEM: "1",
  // Ignores the repository's own configuration.
  GIT_DIR: devNull,
  // Apple's Git has helpers outside the system configuration.
  ...configVariables({"credential.helper": ""}),
};

export interface PushTarget {
  /** Variables for Git that define `PUBLISH_REMOTE`. */
  readonly variables: Record<string, string>;
  /** The commit of each branch on the remote. */
  readonly tips: ReadonlyMap<string, string>;
}

/**
 * Returns the repositories that a push to the origin reaches. Throws a "not-private" failure unless every one is on
 * GitHub, accessible to the user and to nobody without credentials.
 */
export async function findPrivateTargets(
  git: Git,
  signal: AbortSignal,
  timeoutMs: number,
): Promise<PushTarget[]> {
  const urls = await git.output(["remote", "get-url", "--push", "--all", "origin"]);
  return await Promise.all(urls.split("\n").map(url => confirmPrivate(git, url, signal, timeoutMs)));
}

async function confirmPrivate(
  git: Git,
  url: string,
  signal: AbortSignal,
  timeoutMs: number,
): Promise<PushTarget> {
  // An explicit push URL is exempt from `pushInsteadOf`.
  const variables = configVariables({
    [`remote.${PUBLISH_REMOTE}.url`]: url,
    [`remote.${PUBLISH_REMOTE}.pushurl`]: url,
  });
  const target = createGit(signal, variables);
  const address = await gitHubAddress(git, url);
  const isRewritten = (await target.output(["ls-remote", "--get-url", PUBLISH_REMOTE])) !== url;
  if (!address || isRewritten) throw new Failure("not-private", UNCONFIRMED);

  const [anonymous, own] = await Promise.all([
    createGit(signal, ANONYMOUS).run(["ls-remote", address], {cwd: "/", timeoutMs}),
    listRemote(target, PUBLISH_REMOTE, timeoutMs).catch((error: unknown) => {
      if (asFailure(error).reason === "stopped") throw error;
    }),
  ]);
  if (anonymous.code === 0) throw new Failure("not-private", PUBLIC);
  if (!own || !anonymous.stderr.includes(CREDENTIALS_WANTED)) throw new Failure("not-private", UNCONFIRMED);
  return {variables, tips: own.tips};
}

/** The repository's address on GitHub's website, or undefined if the URL leads elsewhere. */
async function gitHubAddress(git: Git, url: string): Promise<string | undefined> {
  // The relay's rewrite rule names the repository that it serves.
  const remote = RELAY_URL.test(url) ? await git.find(["config", "--get", `url.${url}.insteadOf`]) : url;
  if (!remote || !isGitHubUrl(remote)) return undefined;
  return `https://${GITHUB_HOSTS.web}/${REPOSITORY_PATH.exec(remote)?.[1]}`;
}
