/*
 * Exchanges the regular account's token for a test account session with one authenticated POST.
 * The owner token is read before the request and compared again after the response, so a session
 * is returned only if the same account is still signed in. Failures from the request onwards are
 * rethrown with texts from the shared error table, which the account windows code compares by
 * message to decide what to pass on unchanged.
 */
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {allowedServiceUrl} from "../configuration.ts";
import {JSON_CONTENT, requestService} from "../http/service-request.ts";
import {TEST_ERRORS} from "./process-channel.ts";
import {isToken} from "./token-vault.ts";

/** A test identity issued by the service to the primary process's account. */
export interface TestAccountSession {
  readonly token: string;
  readonly user: object;
}

export interface DevelopmentAccountClientOptions {
  readonly serviceUrl: string;
  readonly getOwnerToken: () => string | null;
  readonly fetch?: typeof fetch;
}

const STATUS_ERRORS: Readonly<Record<number, string>> = {
  401: TEST_ERRORS.sign_in_again,
  403: TEST_ERRORS.disabled,
  404: TEST_ERRORS.needs_update,
  429: TEST_ERRORS.rate_limited,
};

const REQUEST_TIMEOUT_MS = 15_000;

export function createDevelopmentAccountClient({
  serviceUrl,
  getOwnerToken,
  fetch = globalThis.fetch,
}: DevelopmentAccountClientOptions) {
  const address = `${allowedServiceUrl(serviceUrl)}/api/account/development/session`;

  return {
    async issueSession(slot: 1 | 2): Promise<TestAccountSession> {
      if (slot !== 1 && slot !== 2) throw new Error("Choose Test Tobble 1 or Test Tobble 2.");
      const owner = getOwnerToken();
      if (!owner) throw new Error(TEST_ERRORS.sign_in);
      const response = await requestService(address, {
        fetch,
        token: owner,
        body: {slot},
        headers: {...JSON_CONTENT, Accept: "application/json"},
        timeoutMs: REQUEST_TIMEOUT_MS,
      }).catch(() => {
        // The underlying error is dropped because its text can name the host, as in a failed DNS
        // lookup.
        throw new Error(TEST_ERRORS.unreachable);
      });
      if (!response.ok) throw new Error(STATUS_ERRORS[response.status] ?? TEST_ERRORS.failed);
      // A body that is not JSON becomes null, which the session check rejects as an invalid
      // response.
      const result: unknown = await response.json().catch(() => null);
      if (!isVerifiedSession(result)) throw new Error(TEST_ERRORS.invalid);
      // The account may have changed or signed out during the await; this session was issued to
      // the earlier one.
      if (getOwnerToken() !== owner) throw new Error(TEST_ERRORS.sign_in_again);
      return {token: result.token, user: result.user};
    },
  };
}

/**
 * Requires a valid token, a non-empty user id and emailVerified to be exactly true, so 1 or "true"
 * is refused.
 */
function isVerifiedSession(result: unknown): result is TestAccountSession {
  const user = fieldOf(result, "user");
  return isToken(fieldOf(result, "token")) && !!textOf(user, "id") && fieldOf(user, "emailVerified") === true;
}
