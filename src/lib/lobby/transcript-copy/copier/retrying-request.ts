/*
 * Wraps an API function so that passing failures are retried after a wait. Each request counts its
 * busy answers and its other failures separately, while the flag for a lost network is shared by
 * all requests of the wrapper. The stop check runs before each attempt, including those after a
 * wait.
 */
import {ApiError, type ApiRequest} from "#src/lib/service/api.ts";
import {SourceFailure, TranscriptStop} from "../transcript-result.ts";

const BACKOFF_MS = [1000, 3000, 9000];
const MAX_BUSY_WAITS = 5;
const DEFAULT_BUSY_WAIT_MS = 5000;
const MAX_BUSY_WAIT_MS = 30_000;

interface RetryingRequestOptions {
  readonly api: ApiRequest;
  readonly isSameAccount: () => boolean;
  readonly checkStop: () => void;
  readonly wait: (ms: number) => Promise<void>;
}

/**
 * Retries 429, 5xx and network failures for one run. Once the service is unreachable, every later request fails at
 * once. Other `ApiError`s are left to the caller.
 */
export function createRetryingRequest({
  api,
  isSameAccount,
  checkStop,
  wait,
}: RetryingRequestOptions): ApiRequest {
  let networkDown = false;

  return async (path, options) => {
    let busyWaits = 0;
    let failures = 0;

    const retryDelay = (error: unknown): number => {
      const response = error instanceof ApiError ? error : undefined;
      // Tested before anything else, so a changed account or a 401 is never retried.
      if (!isSameAccount() || response?.status === 401) throw new TranscriptStop();
      if (response?.status === 429) {
        if (++busyWaits > MAX_BUSY_WAITS) throw new SourceFailure("SERVER", "server busy");
        // A requested wait of 60 s is cut to 30 s; without one, 5 s applies.
        return Math.min(response.retryAfterMs ?? DEFAULT_BUSY_WAIT_MS, MAX_BUSY_WAIT_MS);
      }
      if (response && response.status < 500) throw response;
      // Fetch reports network failures as a TypeError; other exceptions would not improve with a
      // retry.
      if (!response && !(error instanceof TypeError)) throw new SourceFailure("SERVER");
      // Waits 1, 3 and 9 s; the fourth failure finds no entry and gives up.
      const backoff = BACKOFF_MS[failures++];
      if (backoff !== undefined) return backoff;
      // A 5xx answer proves that the service was reached, so it leaves later requests enabled.
      networkDown = !response;
      throw new SourceFailure(networkDown ? "NETWORK" : "SERVER");
    };

    for (;;) {
      checkStop();
      if (networkDown) throw new SourceFailure("NETWORK");
      try {
        return await api(path, options);
      } catch (error) {
        await wait(retryDelay(error));
      }
    }
  };
}
