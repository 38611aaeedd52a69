import type {GetOwner} from "#shell/account/account-transition.ts";
import {discard, readJSON} from "#shell/http/response-body.ts";
import {requestService} from "#shell/http/service-request.ts";
import {githubError, refusedRequest, requestFailure} from "../error-copy.ts";

const REQUEST_TIMEOUT_MS = 25_000;
const CLEANUP_TIMEOUT_MS = 5000;
const MAX_RESPONSE_BYTES = 65_536;

export interface RequestOptions {
  /** The URL that routes are appended to. */
  readonly baseUrl: string;
  readonly getOwnerToken: GetOwner;
  readonly fetch: typeof globalThis.fetch;
}

/** The requests of one operation, tied to the account that was signed in when it began. */
export interface OwnedRequests {
  readonly signal: AbortSignal | undefined;
  /** Throws if the operation was cancelled or the account has changed. */
  assertOwner(): void;
  /** A POST if there is a body, otherwise a GET. Returns the parsed JSON. */
  request(route: string, body?: object): Promise<unknown>;
  /** A best-effort POST that is sent even after cancellation or an account change. */
  cleanUp(route: string, body: object): Promise<void>;
}

/** Pins the current account token; throws if there is none. */
export function pinOwner(
  {baseUrl, getOwnerToken, fetch}: RequestOptions,
  signal: AbortSignal | undefined,
): OwnedRequests {
  const token = getOwnerToken();
  if (!token) throw githubError("SIGN_IN");

  function assertOwner(): void {
    if (signal?.aborted) throw githubError("CANCELLED");
    if (getOwnerToken() !== token) throw githubError("ACCOUNT_CHANGED");
  }

  return {
    signal,
    assertOwner,
    async request(route, body) {
      const fail = (error: unknown, readingBody: boolean): never => {
        assertOwner();
        throw requestFailure(error, route, readingBody);
      };
      assertOwner();
      const response = await requestService(baseUrl + route, {
        fetch,
        token,
        body,
        timeoutMs: REQUEST_TIMEOUT_MS,
        signal,
      }).catch(error => fail(error, false));
      try {
        assertOwner();
        if (!response.ok) throw refusedRequest(response.status, route);
      } catch (error) {
        await discard(response);
        throw error;
      }
      const json = await readJSON(response, MAX_RESPONSE_BYTES).catch(error => fail(error, true));
      assertOwner();
      return json;
    },
    async cleanUp(route, body) {
      await requestService(baseUrl + route, {fetch, token, body, timeoutMs: CLEANUP_TIMEOUT_MS}).then(
        discard,
        () => {
          // The service expires what was not cleaned up.
        },
      );
    },
  };
}
