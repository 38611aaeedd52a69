/** GitHub's hosts. The second takes SSH on the port of https, for networks that let nothing else through. */
export const GITHUB_HOSTS = Object.freeze({web: "github.com", ssh: "ssh.github.com"});

/** The project ids that a checkout's Git configuration may name. Rooms know longer ones. */
export const PROJECT_ID = /^[A-Za-z0-9_][A-Za-z0-9_-]{0,63}$/;

export type RemoteKind = "github" | "other" | "none";

const REPOSITORY = "[A-Za-z0-9_.-]+/[A-Za-z0-9_.-]+/?";
const literal = (host: string) => host.replaceAll(".", "\\.");
const WEB_PATH = new RegExp(`^/${REPOSITORY}$`);
const SSH_ADDRESS = new RegExp(
  `^(?:git@${literal(GITHUB_HOSTS.web)}:|ssh://git@(?:${literal(GITHUB_HOSTS.web)}|${literal(GITHUB_HOSTS.ssh)})(?::22|:443)?/)${REPOSITORY}$`,
  "i",
);

/**
 * Whether Git reaches a repository on GitHub under this address. The Tobble tool decides by the same rules which
 * folders it connects, so the two must stay alike.
 */
export function isGitHubUrl(url: unknown): boolean {
  // With these characters an address can name GitHub in a part that Git sends to another host.
  if (typeof url !== "string" || /[#?\\]/.test(url)) return false;
  if (!/^https:\/\//i.test(url)) return SSH_ADDRESS.test(url);
  const parsed = URL.parse(url);
  return parsed !== null && parsed.hostname === GITHUB_HOSTS.web && WEB_PATH.test(parsed.pathname);
}

/** Where a checkout's commits come from and go to. */
export function remoteKind(url: string | undefined, pushUrls: readonly string[] = []): RemoteKind {
  if (!url) return "none";
  return [url, ...pushUrls].every(isGitHubUrl) ? "github" : "other";
}
