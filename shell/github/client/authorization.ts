import * as z from "zod/mini";
import {GITHUB_HOSTS} from "#shell/git/github-remote.ts";
import type {OwnedRequests} from "./owned-requests.ts";
import {isConnected, parseResponse} from "./responses.ts";

const AUTHORIZATION_TIMEOUT_MS = 600_000;
const POLL_INTERVAL_MS = 1000;
const INVALID_RESPONSE = "Invalid GitHub authorization response.";

const githubAuthorizationSchema = z.looseObject({state: z.string().check(z.regex(/^[A-Za-z0-9_-]{43}$/))});
type GithubAuthorization = z.infer<typeof githubAuthorizationSchema>;
const pollSchema = z.object({ready: z.boolean()});

export interface AuthorizationOptions {
  readonly openExternal: (url: string) => Promise<void>;
  readonly now: () => number;
  /** Rejects when the signal fires. */
  readonly wait: (milliseconds: number, signal?: AbortSignal) => Promise<void>;
}

/** Unless the account is connected already, opens GitHub's OAuth page and polls until the user has approved. */
export async function authorize(
  {request, cleanUp, assertOwner, signal}: OwnedRequests,
  {openExternal, now, wait}: AuthorizationOptions,
): Promise<void> {
  if (isConnected(await request("/connection"))) return;
  const authorization = parseResponse(
    githubAuthorizationSchema,
    await request("/authorization", {}),
    INVALID_RESPONSE,
  );
  const {state} = authorization;
  try {
    const page = authorizationPage(authorization);
    assertOwner();
    await openExternal(page);
    assertOwner();
    const deadline = now() + AUTHORIZATION_TIMEOUT_MS;
    while (now() < deadline) {
      const poll = await request("/authorization/complete", {state});
      if (parseResponse(pollSchema, poll, INVALID_RESPONSE).ready) return;
      await wait(POLL_INTERVAL_MS, signal);
      assertOwner();
    }
    throw new Error("GitHub authorization expired. Start connecting again.");
  } catch (error) {
    await cleanUp("/authorization/cancel", {state});
    throw error;
  }
}

/** The service must not be able to open any other page in the user's browser. */
function authorizationPage({url: value, state}: GithubAuthorization): string {
  const url = typeof value === "string" ? URL.parse(value) : null;
  const states = url?.searchParams.getAll("state") ?? [];
  const isValid =
    url?.origin === `https://${GITHUB_HOSTS.web}` &&
    url.pathname === "/login/oauth/authorize" &&
    !(url.username || url.password || url.hash) &&
    states.length === 1 &&
    states[0] === state;
  if (!isValid) throw new Error("Invalid GitHub authorization URL.");
  return url.href;
}
