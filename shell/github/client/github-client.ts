import {setTimeout as delay} from "node:timers/promises";
import * as z from "zod/mini";
import type {GithubConnectionStatus, GithubRepository, GithubResolution} from "#shared/bridge/tobble.ts";
import {SERVICE_ID, UUID} from "#shared/service/ids.ts";
import type {GetOwner} from "#shell/account/account-transition.ts";
import {CANCELLED, GithubError} from "../error-copy.ts";
import {GITHUB_API_PATH, type GitCredential, isRepositoryId, parseGitCredential} from "../relay.ts";
import {isRepositorySegment, isSameName, type RepositoryName} from "../repository-names.ts";
import {type AuthorizationOptions, authorize} from "./authorization.ts";
import {pinOwner} from "./owned-requests.ts";
import {identityOf, isConnected, parseResponse, projectOf, repositoryOf} from "./responses.ts";

export interface TobbleGithubClientOptions extends Partial<AuthorizationOptions> {
  readonly serviceUrl: string;
  readonly getOwnerToken: GetOwner;
  readonly openExternal: AuthorizationOptions["openExternal"];
  readonly fetch?: typeof globalThis.fetch;
}

/** The service returned a repository that is not, or no longer, the private one that was asked for. */
export class UnconfirmedRepositoryError extends Error {}

export type GithubClient = ReturnType<typeof createTobbleGithubClient>;

/**
 * The service's GitHub API. GitHub's own tokens stay on the service; requests carry only the account token.
 * `resolve`, `createPrivate` and `link` first have the user authorize GitHub in the browser, if necessary.
 */
export function createTobbleGithubClient({
  serviceUrl,
  getOwnerToken,
  openExternal,
  fetch = globalThis.fetch,
  now = Date.now,
  wait = cancellableDelay,
}: TobbleGithubClientOptions) {
  const service = URL.parse(serviceUrl);
  if (service?.protocol !== "https:" || service.href !== `${service.origin}/`)
    throw new Error("GitHub connection requires the configured HTTPS service.");
  const baseUrl = `${service.origin}${GITHUB_API_PATH}`;
  const pin = (signal?: AbortSignal) => pinOwner({baseUrl, getOwnerToken, fetch}, signal);

  async function postAuthorized(route: string, body: object, signal?: AbortSignal): Promise<unknown> {
    const owner = pin(signal);
    await authorize(owner, {openExternal, now, wait});
    return await owner.request(route, body);
  }

  return {
    identity: async (signal?: AbortSignal) => identityOf(await pin(signal).request("/identity")),

    async mintGitCredential(repositoryId: number, signal?: AbortSignal): Promise<GitCredential> {
      if (!isRepositoryId(repositoryId)) throw new Error("Choose a valid Git repository.");
      const json = await pin(signal).request(`/repositories/${repositoryId}/credential`, {});
      const credential = parseGitCredential(json, now());
      if (!credential) throw new Error("Git authorization returned an invalid credential.");
      return credential;
    },

    async connection(signal?: AbortSignal): Promise<GithubConnectionStatus> {
      try {
        return {available: true, connected: isConnected(await pin(signal).request("/connection"))};
      } catch (error) {
        if (error instanceof GithubError && error.status === 404) return {available: false, connected: false};
        throw error;
      }
    },

    async resolve(repository: RepositoryName, signal?: AbortSignal): Promise<GithubResolution> {
      const json = await postAuthorized("/projects/resolve", validName(repository), signal);
      return {project: projectOf(json), repository: repositoryOf(json)};
    },

    /** Idempotent: the service creates one repository per `requestId`. */
    async createPrivate(
      name: string,
      signal: AbortSignal | undefined,
      requestId: string,
    ): Promise<GithubRepository> {
      if (!isRepositorySegment(name) || !UUID.test(requestId))
        throw new Error("Choose a valid GitHub repository creation request.");
      const repository = repositoryOf(
        await postAuthorized("/repositories/private", {name, requestId}, signal),
      );
      if (!repository.private || !isSameName(repository.name, name))
        throw new UnconfirmedRepositoryError("GitHub did not confirm the private repository.");
      return repository;
    },

    /** Announces that the upload with this request id is an import of the repository. */
    async reserveImport(
      repository: RepositoryName & {readonly id: number},
      requestId: string,
      signal?: AbortSignal,
    ): Promise<void> {
      const body = {...validName(repository), repositoryId: repository.id, requestId};
      if (!isRepositoryId(repository.id) || !UUID.test(requestId))
        throw new Error("Choose a valid project import.");
      const echo = z.object({
        prepared: z.literal(true),
        requestId: z.literal(requestId),
        repositoryId: z.literal(repository.id),
      });
      const json = await pin(signal).request("/projects/prepare-import", body);
      parseResponse(echo, json, "GitHub import identity changed.");
    },

    async link(repository: RepositoryName, roomId: string, signal?: AbortSignal) {
      const body = {...validName(repository), roomId};
      if (!SERVICE_ID.test(roomId)) throw new Error("Choose a valid project.");
      const project = projectOf(await postAuthorized("/projects/link", body, signal));
      if (project?.roomId !== roomId) throw new Error("GitHub connection returned a different project.");
      return {project};
    },
  };
}

function validName({owner, name}: RepositoryName): RepositoryName {
  if (![owner, name].every(isRepositorySegment)) throw new Error("Choose a valid GitHub repository.");
  return {owner, name};
}

async function cancellableDelay(milliseconds: number, signal?: AbortSignal): Promise<void> {
  await delay(milliseconds, undefined, {signal}).catch(() => {
    throw new Error(CANCELLED.message);
  });
}
