import {vi} from "vitest";
import type {ApiOptions, ApiRequest} from "#src/lib/service/api.ts";
import {WAIT_TIMEOUT_MS} from "#standins/chromium.ts";

type ManualRequest = PromiseWithResolvers<unknown> & {readonly path: string; readonly body: unknown};

/** An `api` whose requests the test settles manually, in any order. */
export function createManualRequests() {
  const sent: ManualRequest[] = [];
  const request: ApiRequest = (path: string, {body}: ApiOptions = {}) => {
    const response = Promise.withResolvers<unknown>();
    sent.push({path, body, ...response});
    return response.promise;
  };

  /** Waits for the request with this index, then rejects it with an `Error` or resolves it with anything else. */
  const settle = async (index: number, outcome: unknown) => {
    const {resolve, reject} = await vi.waitUntil(() => sent[index], {interval: 1, timeout: WAIT_TIMEOUT_MS});
    if (outcome instanceof Error) reject(outcome);
    else resolve(outcome);
    // A macrotask later, every promise chained to the response has run.
    await new Promise(done => setTimeout(done));
  };
  return {request, sent, settle};
}
