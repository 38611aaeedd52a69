/*
 * Checks how usage is summed and worded, which task routing decisions parse, and how a compaction
 * survives lost, late and failed responses. The compaction tests drive a real controller through
 * manually settled requests, addressed by the order in which they were sent. Request 0 is the
 * first load, and a compaction is normally followed by a reload, so the indexes in `settle` depend
 * on the exact sequence of calls.
 */
import {describe, expect, onTestFinished, test} from "vitest";
import {ApiError} from "#src/lib/service/api.ts";
import {createManualRequests} from "../testing/manual-requests.ts";
import {createContextCompaction} from "./context-compaction.ts";
import {parseTaskRoutingDecision} from "./task-routing.ts";
import {sumUsage, usageCostText, usageSummary} from "./usage-totals.ts";

test("sums the sessions that have readable totals", () => {
  // The unreadable `outputTokens` counts as 0 without spoiling the rest, so two such sessions give
  // 6000 + 6000 = 12,000 tokens.
  const usage = {
    requests: 3,
    measuredRequests: 2,
    inputTokens: 6000,
    outputTokens: "many",
    pricedRequests: 1,
  };
  // The second and third sessions have no usage object and are skipped. The last one lacks a cost,
  // which adds 0, so the sum stays at 0.004.
  const totals = sumUsage([{usage: {...usage, actualCostUSD: 0.004}}, {}, {usage: null}, {usage}]);
  // In the format of the computer's locale.
  const tokens = (12_000).toLocaleString(undefined, {notation: "compact"});
  // Three digits are needed because the currency default of two would round 0.004 to zero.
  const dollars = (amount: number) =>
    amount.toLocaleString(undefined, {style: "currency", currency: "USD", maximumFractionDigits: 3});
  expect(usageSummary(totals)).toBe(`${tokens} tokens · <${dollars(0.01)}`);
  expect(usageCostText(totals)).toBe(dollars(0.004));
  // A priced request with a zero cost is shown as an amount, unlike having no priced requests. No
  // tokens appear because `measuredRequests` is 0.
  expect(usageSummary(sumUsage([{usage: {pricedRequests: 1}}]))).toBe(dollars(0));
  expect(usageSummary(sumUsage([]))).toBe("Cost not reported");
});

// The row without `Z` fails the pattern, and the row with month 13 fails the date check.
test.each([
  [{}, true],
  [{decidedAt: "2024-01-02T03:04:05.123Z"}, true],
  [{decidedAt: "2024-01-02T03:04:05"}, false],
  [{decidedAt: "2024-13-02T03:04:05Z"}, false],
  [{historyMessages: -1}, false],
  [{v: 2}, false],
])("a task routing decision with %j is valid: %s", (fields, isValid) => {
  const decision = {
    v: 1,
    mode: "fresh",
    reason: "selected",
    decidedAt: "2024-01-02T03:04:05Z",
    historyMessages: 0,
    selectedExcerpts: 0,
    nativeBehavior: "legacy",
    ...fields,
  };
  expect(parseTaskRoutingDecision(decision)).toEqual(isValid ? decision : undefined);
});

describe("compaction", () => {
  // Revision 0 is deliberate input: it is falsy but still identifies a session, because `compact`
  // excludes only undefined and null.
  const capability = {available: true, busy: false, nativeSessionId: "native", sessionRevision: 0};

  async function setUp(snapshot: object = {capability}) {
    const {request, sent, settle} = createManualRequests();
    const controller = createContextCompaction({roomId: "r", threadId: "t", token: "token"}, request);
    onTestFinished(controller.start());
    await settle(0, snapshot);
    // Reads the pending request when called, so a test must call `compact()` first to get its ids.
    const maintenance = (status: string) => ({...controller.pending.get(), status});
    return {...controller, sent, settle, maintenance};
  }

  test.each([
    ["a lost response", new TypeError("Failed to fetch"), true],
    ["a server error", new ApiError("Down", 503), true],
    ["a malformed response", {status: "done"}, true],
    ["a refusal", new ApiError("Changed", 409), false],
  ])("repeats the request unless it was refused: %s", async (_, outcome, isRepeated) => {
    const {compact, sent, settle} = await setUp();
    void compact();
    // Ignored because the first call has already set `loading`. Otherwise request 2 would be a
    // compaction instead of the reload.
    void compact();
    await settle(1, outcome);
    await settle(2, {capability});
    void compact();
    expect(sent).toHaveLength(4);
    expect(sent[1]?.body).toMatchObject({expectedNativeSessionId: "native", expectedSessionRevision: 0});
    // Equal bodies include an equal `requestId`, which marks a repeat. After the refusal a new id
    // is expected.
    expect(JSON.stringify(sent[3]?.body) === JSON.stringify(sent[1]?.body)).toBe(isRepeated);
  });

  test("adopts an unfinished request from the snapshot, and keeps it until it settles", async () => {
    const request = {requestId: "earlier", expectedNativeSessionId: "native", expectedSessionRevision: 7};
    const {compact, sent, settle, pending, state} = await setUp({
      capability: {available: false, busy: true},
      maintenance: {...request, status: "pending"},
    });
    // Goes ahead although the capability is busy and unavailable, since a pending request may
    // always be checked.
    void compact();
    await settle(1, {...request, status: "uncertain"});
    expect(sent[1]?.body).toEqual(request);
    expect(state.get().message).toBe("The compact result needs to be checked.");
    // The reload carries the same `requestId` with a settled status, which clears the pending
    // request and supplies the final message.
    await settle(2, {capability, maintenance: {...request, status: "failed"}});
    expect([pending.get(), state.get().message]).toEqual([null, "Context could not be compacted."]);
  });

  test("reports success when the snapshot overtakes a response that is then lost", async () => {
    const {compact, start, settle, maintenance, pending, state} = await setUp();
    void compact();
    const snapshot = {capability, maintenance: maintenance("complete")};
    // A second start sends request 2 while the compaction, request 1, is still unanswered.
    onTestFinished(start());
    // While `loading` is set, the snapshot is stored but does not settle the request. Only the
    // reload, request 3, does that after the response is lost.
    await settle(2, snapshot);
    await settle(1, new TypeError("Failed to fetch"));
    await settle(3, snapshot);
    expect(pending.get()).toBeNull();
    expect(state.get().message).toMatch(/^Context compacted\./);
  });

  test("a failed reload does not hide the outcome of a compaction", async () => {
    const {compact, settle, maintenance, state} = await setUp();
    void compact();
    await settle(1, maintenance("complete"));
    await settle(2, new ApiError("Down", 503));
    expect(state.get().message).toMatch(/^Context compacted\./);
  });

  test("a failed load blocks compaction until a later load succeeds", async () => {
    const {compact, start, sent, settle, state} = await setUp(new ApiError("Down", 503));
    // Returns without sending, as the failed load left no snapshot and nothing is pending.
    await compact();
    expect(sent).toHaveLength(1);
    expect(state.get().message).toMatch(/^Context state could not be loaded\./);
    onTestFinished(start());
    await settle(1, {capability});
    expect(state.get()).toMatchObject({snapshot: {capability}, message: ""});
  });
});
