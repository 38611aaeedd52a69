import {expect, test} from "vitest";
import {ApiError} from "./api.ts";
import {createIdempotentRequest, type IdempotentRequestOptions} from "./request-id.ts";

const conflictOnly: IdempotentRequestOptions = {dropsOn: status => status === 409};

test.for([
  {after: "a success", failure: undefined, repeats: false},
  {after: "a network error", failure: new Error("offline"), repeats: true},
  {after: "a 503", failure: new ApiError("Busy", 503), repeats: true},
  {after: "a 400", failure: new ApiError("No", 400), repeats: false},
  {after: "an unlisted 400", failure: new ApiError("No", 400), options: conflictOnly, repeats: true},
])("after $after, repeats the request: $repeats", async ({failure, options, repeats}) => {
  const request = createIdempotentRequest<{requestId: string; note: string}>(options);
  const ids = new Set<string>();
  const send = (note: string, error?: Error) =>
    request.send(
      requestId => ({requestId, note}),
      async body => {
        ids.add(body.requestId);
        if (error) throw error;
        return body.note;
      },
    );
  expect(await send("first", failure).catch((error: unknown) => error)).toBe(failure ?? "first");
  const second = send("second");
  expect(request.needsRetry.get()).toBe(repeats);
  expect(await second).toBe(repeats ? "first" : "second");
  expect([ids.size, request.pending.get(), request.needsRetry.get()]).toEqual([repeats ? 1 : 2, null, false]);
});
