/*
 * Exercises the project list loader with fake timers and requests that each test settles by hand.
 * setUp wires two independent request queues into one loader and records the last state it
 * reported. Tests pick a request by its position in the queue, so index 1 belongs to the second
 * refresh. This makes timeouts, overlapping refreshes and late answers reproducible without real
 * waiting.
 */
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import type {RoomSummary} from "#shared/service/records.ts";
import {createProjectListLoader, initialRoomsState} from "./project-list-loader.ts";

const POND = {id: "pond", name: "Pond"};

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** Requests that the test settles manually. They ignore their abort signal, like a response already in flight. */
function manualRequests<Value>() {
  const sent: (PromiseWithResolvers<Value> & {signal: AbortSignal})[] = [];
  const load = (signal: AbortSignal) => {
    // The signal is kept beside the resolvers so that a test can check whether the loader aborted
    // this request.
    const request = {...Promise.withResolvers<Value>(), signal};
    sent.push(request);
    return request.promise;
  };
  return {sent, load};
}

function setUp(cached: readonly RoomSummary[] = []) {
  const [lists, health] = [manualRequests<readonly RoomSummary[]>(), manualRequests<string>()];
  let state = initialRoomsState(cached);
  const loader = createProjectListLoader({
    initial: state,
    loadRooms: lists.load,
    loadStatus: health.load,
    onChange(next) {
      state = next;
    },
  });
  // State is returned as a function because onChange replaces the variable; a plain value would
  // stay at the initial state.
  return {loader, lists: lists.sent, health: health.sent, state: () => state};
}

test.each([
  [[], "We couldn’t load your projects. Check your connection and try again."],
  [[POND], "We couldn’t refresh your projects. Your saved projects are still here."],
])("times out after 10 s and keeps the cached list %j", async (rooms, roomsError) => {
  const {loader, lists, state} = setUp(rooms);
  void loader.refresh();
  await vi.advanceTimersByTimeAsync(10_000);
  expect(state()).toEqual({rooms, roomsError, roomsLoading: false, roomsLoaded: false, status: "offline"});
  // The timeout must also abort the request, not just report the error.
  expect(lists[0]?.signal.aborted).toBe(true);
});

test("a refresh resets only the offline status", async () => {
  const {loader, lists, health, state} = setUp();
  const first = loader.refresh();
  lists[0]?.resolve([POND]);
  health[0]?.reject(new Error("Failed to fetch"));
  await first;
  expect(state()).toMatchObject({rooms: [POND], roomsLoaded: true, status: "offline"});

  // Offline turns back into "checking" here, but the third refresh below starts from "preview" and
  // must leave it visible.
  void loader.refresh();
  expect(state().status).toBe("checking");
  health[1]?.resolve("preview");
  // Advancing by 0 ms runs the pending promise callbacks without coming closer to the timeout.
  await vi.advanceTimersByTimeAsync(0);
  void loader.refresh();
  expect(state().status).toBe("preview");
});

test("drops the responses of a superseded refresh and of a disposed loader", async () => {
  const {loader, lists, state} = setUp();
  void loader.refresh();
  void loader.refresh();
  lists[0]?.resolve([POND]);
  await vi.advanceTimersByTimeAsync(0);
  loader.dispose();
  lists[1]?.resolve([POND]);
  await loader.refresh();
  await vi.advanceTimersByTimeAsync(10_000);
  // Two entries prove that the refresh after dispose sent nothing, since a third request would
  // lengthen this array.
  expect(lists.map(({signal}) => signal.aborted)).toEqual([true, true]);
  expect(state()).toEqual(initialRoomsState([]));
});
