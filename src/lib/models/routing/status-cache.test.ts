/*
 * Runs a status cache and a preference saver against one manual request stub, so that each test
 * decides in which order responses arrive. Both send through the same stub, and `settle` picks a
 * request by its position in `sent`, counting status fetches and saves together. The tests cover
 * what a reader sees after failures, overlapping fetches and saves, a 404, and a change of
 * account.
 */
import {expect, test} from "vitest";
import {ApiError} from "#src/lib/service/api.ts";
import {ENFORCED_FOCUS, SONNET, statusResponse} from "../testing/fixtures.ts";
import {createManualRequests} from "../testing/manual-requests.ts";
import {createPreferenceSaver} from "./preference-saver.ts";
import {createStatusCache, type StatusQuery, statusKey} from "./status-cache.ts";

const ADA = {accountId: "ada"};
const FOCUSED = {...ADA, focus: {harness: "opencode", modelId: SONNET.id}} as const;
const NOT_FOUND = new ApiError("Not found", 404);

function setUp() {
  const {request, sent, settle} = createManualRequests();
  const cache = createStatusCache(request);
  const saver = createPreferenceSaver(cache, request);
  const fetch = (query: StatusQuery = ADA) => void cache.fetchDecisionStatus(query);
  return {
    sent,
    settle,
    cache,
    saver,
    fetch,
    read: (query: StatusQuery = ADA) => cache.statuses.get().get(statusKey(query)),
    save: (value: boolean) => void saver.saveDecisionPreference({...ADA, value, source: "switch"}),
    // Settles the newest request, which is the fetch just made or, if that one was shared, the
    // request it joined.
    load(outcome: unknown, query?: StatusQuery) {
      fetch(query);
      return settle(sent.length - 1, outcome);
    },
  };
}

test("shares one request, keeps the last status through failures, and treats a 404 as no router", async () => {
  const {sent, fetch, load, read} = setUp();
  fetch();
  await load(new Error("offline"));
  expect(sent).toHaveLength(1);
  expect(read()).toBeNull();

  await load(statusResponse());
  await load(new ApiError("Down", 503));
  // `enabled` must be a boolean, so this body does not parse and counts as one more failure.
  await load({enabled: "maybe"});
  expect(read()).toMatchObject({enabled: true});
  await load(NOT_FOUND);
  expect(read()).toBeNull();
});

test("a response that predates a save cannot undo it", async () => {
  const {fetch, save, settle, load, read} = setUp();
  fetch();
  save(false);
  // Request 0 is the status fetch and request 1 the save, so the older response arrives last.
  await settle(1, {});
  await settle(0, statusResponse({userSetting: "on"}));
  expect(read()?.userSetting).toBe("off");
  await load(statusResponse({userSetting: "on"}));
  expect(read()?.userSetting).toBe("on");
});

test("a tool focus is hidden while a newer request runs, and an invalidated response is dropped", async () => {
  const {cache, fetch, settle, load, read} = setUp();
  const response = statusResponse({selectedFocus: ENFORCED_FOCUS});
  await load(response, FOCUSED);
  expect(read(FOCUSED)?.selectedFocus).toEqual(ENFORCED_FOCUS);
  fetch(FOCUSED);
  expect(read(FOCUSED)?.selectedFocus).toBeUndefined();
  cache.invalidate(statusKey(FOCUSED));
  await settle(1, response);
  expect(read(FOCUSED)?.selectedFocus).toBeUndefined();
});

test("a 404 to a save removes the router everywhere, including from responses in flight", async () => {
  const {fetch, save, settle, load, read, saver} = setUp();
  await load(statusResponse());
  fetch({token: "t"});
  save(false);
  await settle(2, NOT_FOUND);
  await settle(1, statusResponse());
  // The 404 leaves no save error: the saver marks the router absent and clears its own state.
  expect([read(), read({token: "t"}), saver.saveState.get()]).toEqual([null, null, undefined]);
});

test("saves run one at a time, and a superseded one is never sent", async () => {
  const {sent, save, settle, saver} = setUp();
  save(false);
  // A save is sent only when its queue turn comes, in a later microtask. Without this wait the
  // next `save` would supersede it before it was sent.
  await expect.poll(() => sent).toHaveLength(1);
  save(false);
  save(true);
  await settle(0, {});
  expect(saver.saveState.get()).toMatchObject({pending: true, value: true});
  await settle(1, new ApiError("Down", 500));
  expect(sent.map(({body}) => body)).toEqual([{smartRouting: false}, {smartRouting: true}]);
  expect(saver.saveState.get()).toMatchObject({pending: false, error: "Couldn’t save"});
});

test("switching accounts drops the old account's statuses and ignores its late save", async () => {
  const {sent, save, settle, load, read, saver} = setUp();
  // The first switch only records the account; the later one to "bob" does the clearing.
  saver.switchDecisionAccount("ada");
  await load(statusResponse());
  await load(statusResponse(), {token: "t"});
  save(false);
  await expect.poll(() => sent).toHaveLength(3);
  saver.switchDecisionAccount("bob");
  // The saver's current account is now "bob", so this success must not set the remaining status to
  // "off".
  await settle(2, {});
  expect([read(), read({token: "t"})?.userSetting, saver.saveState.get()]).toEqual([
    undefined,
    "on",
    undefined,
  ]);
});
