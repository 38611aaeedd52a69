import {GITHUB_HOSTS} from "#shell/git/github-remote.ts";
import type {RepositoryName} from "../repository-names.ts";
import {PreparationError} from "./errors.ts";

const REPOSITORY_PATH = /^([A-Za-z0-9_.-]+)\/([A-Za-z0-9_.-]+?)(?:\.git)?\/?$/;
const SCP_PREFIX = `git@${GITHUB_HOSTS.web}:`;

/** The ports of each scheme and host that GitHub serves; "" is the scheme's default. */
const ENDPOINT_PORTS: ReadonlyMap<string, readonly string[]> = new Map([
  [`https://${GITHUB_HOSTS.web}`, [""]],
  [`ssh://${GITHUB_HOSTS.web}`, ["", "22"]],
  [`ssh://${GITHUB_HOSTS.ssh}`, ["", "22", "443"]],
]);

export const originAddress = ({owner, name}: RepositoryName) =>
  `https://${GITHUB_HOSTS.web}/${owner}/${name}.git`;

/**
 * Returns the repository that a remote URL names, in lower case, or undefined if it is not on GitHub. Throws for a
 * URL that carries credentials or that Git might read differently.
 */
export function github(value: string): RepositoryName | undefined {
  if (/[\0-\x20\x7f\\]/.test(value)) throw new PreparationError("ambiguousAddress");
  if (value.toLowerCase().startsWith(SCP_PREFIX)) return repositoryAt(value.slice(SCP_PREFIX.length));

  const url = URL.parse(value);
  if (!url) return undefined;
  const isSshUser = url.protocol === "ssh:" && url.username === "git";
  if (url.password || (url.username && !isSshUser) || /[?#]/.test(value))
    throw new PreparationError("credentialInAddress");
  const ports = ENDPOINT_PORTS.get(`${url.protocol}//${url.hostname.toLowerCase()}`);
  if (!ports) return undefined;
  const repository = repositoryAt(url.pathname.slice(1));
  if (!ports.includes(url.port) || !repository) throw new PreparationError("ambiguousAddress");
  return repository;
}

function repositoryAt(path: string): RepositoryName | undefined {
  const [, owner, name] = REPOSITORY_PATH.exec(path) ?? [];
  if (!owner || !name) return undefined;
  if ([owner, name].some(segment => segment === "." || segment === ".."))
    throw new PreparationError("ambiguousAddress");
  return {owner: owner.toLowerCase(), name: name.toLowerCase()};
}
