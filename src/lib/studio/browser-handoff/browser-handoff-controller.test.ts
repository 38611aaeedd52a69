/*
 * Exercises the handoff controller against a mocked service, with time moved by hand. Each test
 * takes a fresh controller from `setUp`, or from `showLive` when the handoff should already be on
 * screen, then overrides single answers and checks the published state and the recorded calls. The
 * groups cover how input is batched or dropped, how frames are retried and how a handoff ends. No
 * list runs on a schedule: it follows a `refresh` or the controller's reaction to an error.
 */
import {describe, expect, onTestFinished, test, vi} from "vitest";
import {ApiError} from "#src/lib/service/api.ts";
import {createBrowserHandoffController, type HandoffService} from "./browser-handoff-controller.ts";
import type {BrowserHandoff} from "./handoff-responses.ts";

const LIVE: BrowserHandoff = {
  id: "h",
  status: "live",
  mode: "login",
  host: "shop.example",
  loginSite: "shop.example",
  reason: "",
  proposedDomains: [],
};
const ENTER = {type: "key", key: "Enter"} as const;
const frame = (seq: number) => ({seq, jpeg: "", width: 1280, height: 800, url: "", title: "", host: ""});
const failure = (status: number, code?: string) => new ApiError("Failed", status, code);
/**
 * The async variant also lets promise callbacks run between timers, which the frame loop and the
 * input queue both depend on.
 */
const advance = (ms: number) => vi.advanceTimersByTimeAsync(ms);

/**
 * By default a frame request stays pending forever, so the frame loop idles and tests about input
 * or ending see no retries from it.
 */
function setUp() {
  vi.useFakeTimers();
  const service = {
    list: vi.fn<HandoffService["list"]>().mockResolvedValue([LIVE]),
    frame: vi.fn<HandoffService["frame"]>().mockReturnValue(new Promise(() => undefined)),
    inputs: vi.fn<HandoffService["inputs"]>().mockResolvedValue({}),
    done: vi.fn<HandoffService["done"]>().mockResolvedValue({}),
    cancel: vi.fn<HandoffService["cancel"]>().mockResolvedValue({}),
  };
  const controller = createBrowserHandoffController(service);
  // Disposal comes first, while the fake clock is still installed, so timers are cleared on the
  // clock that created them.
  onTestFinished(() => {
    controller.dispose();
    vi.useRealTimers();
  });
  const batches = () => service.inputs.mock.calls.map(([, events]) => events);
  return {service, controller, batches, state: controller.state.get};
}

async function showLive() {
  const fixture = setUp();
  await fixture.controller.refresh();
  return fixture;
}

describe("input", () => {
  test("is gathered, merged and split within the limits, never inside a surrogate pair", async () => {
    const {controller, batches} = await showLive();
    // The emoji takes two code units, so the text has 4097 and a cut at 4096 would split the pair.
    // The first piece therefore ends at 4095, and the emoji merges with the "b" that follows.
    controller.typeText(`${"a".repeat(4095)}😀`);
    controller.typeText("b");
    await advance(99);
    // 1000 and 2000 merge to 3000. Another 2000 would make 5000, above the scroll limit of 4000,
    // so it starts a new event.
    for (const dy of [1000, 2000, 2000]) controller.send({type: "scroll", dy});
    expect(controller.send({type: "navigate", url: "file:///"})).toBe(false);
    expect(batches()).toEqual([]);
    // The 100 ms count from the first push; later input does not postpone them.
    await advance(1);
    expect(batches()).toEqual([
      [
        {type: "type", text: "a".repeat(4095)},
        {type: "type", text: "😀b"},
        {type: "scroll", dy: 3000},
        {type: "scroll", dy: 2000},
      ],
    ]);
  });

  test("is bounded, and sent in full before Done", async () => {
    const {service, controller, batches, state} = await showLive();
    // Key events never merge, so each takes a place and the 65th, at index 64, is refused.
    const accepted = Array.from({length: 65}, () => controller.send(ENTER));
    expect(accepted.indexOf(false)).toBe(64);
    expect(state().inputError).toMatch(/typing faster/);
    // Holding the first batch open shows that Done waits for it, and that new input is refused
    // meanwhile although the queue has room again.
    const slow = Promise.withResolvers();
    service.inputs.mockReturnValueOnce(slow.promise);
    const finishing = controller.done(["shop.example"]);
    await advance(1000);
    expect(controller.send(ENTER)).toBe(false);
    expect([batches().length, service.done.mock.calls.length]).toEqual([1, 0]);
    slow.resolve({});
    await finishing;
    expect(batches().map(events => events.length)).toEqual([16, 16, 16, 16]);
    // The mocked list still reports the handoff as live, yet it must not reappear after the user's
    // own Done.
    await controller.refresh();
    expect(state()).toMatchObject({handoff: null, ended: null});
  });

  test("that fails is reported and never sent again", async () => {
    const {service, controller, batches, state} = await showLive();
    service.inputs.mockRejectedValueOnce(failure(500));
    controller.typeText("lost");
    await advance(5000);
    expect(state().inputError).toMatch(/didn’t reach the page/);
    controller.click({x: 1, y: 2});
    await advance(100);
    expect(batches()).toEqual([[{type: "type", text: "lost"}], [{type: "click", x: 1, y: 2}]]);
    expect(state().inputError).toBe("");
  });

  test("is not carried over to the next handoff", async () => {
    const {service, controller, batches, state} = await showLive();
    controller.typeText("password");
    // A new id makes the controller drop the old connection with its unsent text and timer, so a
    // password cannot land in another page.
    service.list.mockResolvedValue([{...LIVE, id: "next"}]);
    await controller.refresh();
    await advance(1000);
    expect([state().handoff?.id, batches()]).toEqual(["next", []]);
  });
});

describe("frames", () => {
  test("back off after failures and fast empty responses, and never go backwards", async () => {
    const {service, controller, state} = setUp();
    const start = Date.now();
    const responses = [frame(5), failure(500), failure(500), frame(4), undefined];
    const requests: [number, number][] = [];
    service.frame.mockImplementation(async (_, after) => {
      requests.push([Math.round((Date.now() - start) / 100) * 100, after]);
      if (responses.length === 0) return new Promise(() => undefined);
      const response = responses.shift();
      if (response instanceof Error) throw response;
      return response;
    });
    await controller.refresh();
    await advance(20_000);
    // Each entry is the time and the `after` value. Frame 5 leads straight to the next request,
    // and the two failures wait 1500 and 3000 ms. Frame 4 is older than 5 and counts as empty, so
    // it and the undefined answer each cost a 500 ms pause.
    expect(requests.join(" ")).toBe("0,0 0,5 1500,5 4500,5 5000,5 5500,5");
    expect(state().frame?.seq).toBe(5);
  });

  test("that are missing for a listed handoff are retried with the next poll, not in a loop", async () => {
    const {service, controller} = setUp();
    service.frame.mockRejectedValue(failure(404));
    await controller.refresh();
    await advance(60_000);
    // The second list is the controller's reaction to the 404. It does not resume frames, so a
    // minute passes without another request.
    expect([service.frame.mock.calls.length, service.list.mock.calls.length]).toEqual([1, 2]);
    await controller.refresh();
    expect(service.frame).toHaveBeenCalledTimes(2);
  });

  test("that cannot be relayed leave only Cancel", async () => {
    const {service, controller, state} = setUp();
    service.frame.mockRejectedValue(failure(409, "run_route_unavailable"));
    await controller.refresh();
    await advance(0);
    // Another successful list must neither clear the message nor request frames again.
    await controller.refresh();
    expect(state()).toMatchObject({
      routeUnavailable: true,
      error: expect.stringMatching(/older Lumora server/),
    });
    expect([controller.send(ENTER), service.frame.mock.calls.length]).toEqual([false, 1]);
    await controller.cancel();
    expect(state()).toMatchObject({handoff: null, error: ""});
  });
});

describe("ending", () => {
  test.each([
    ["expired", {status: "expired"}],
    [undefined, {status: "cancelled"}],
    ["done", null],
  ])("a handoff that becomes %s elsewhere leaves the notice %j", async (status, ended) => {
    const {service, controller, state} = await showLive();
    // An empty list means the handoff has vanished, which is reported as cancelled.
    service.list.mockResolvedValue(status ? [{...LIVE, status}] : []);
    await controller.refresh();
    // This list runs with no handoff on screen and must keep the existing notice.
    await controller.refresh();
    expect(state()).toMatchObject({handoff: null, ended});
  });

  test.each([
    [422, /Choose only sites/],
    [409, /already closed/],
    [500, /Couldn’t finish/],
  ])("Done failing with %d can be tried again", async (status, error) => {
    const {service, controller, state} = await showLive();
    // The 404 on the second attempt counts as success, since the handoff is gone either way.
    service.done.mockRejectedValueOnce(failure(status)).mockRejectedValueOnce(failure(404));
    await controller.done([]);
    expect(state()).toMatchObject({action: null, handoff: LIVE, error: expect.stringMatching(error)});
    await controller.done([]);
    expect(state()).toMatchObject({handoff: null, error: ""});
  });

  test("a list that overtakes the user's own Cancel leaves no notice", async () => {
    const {service, controller, state} = await showLive();
    service.list.mockResolvedValue([{...LIVE, status: "cancelled"}]);
    // Running a list inside the cancel request makes the list report the end before the cancel
    // itself resolves.
    service.cancel.mockImplementation(controller.refresh);
    await controller.cancel();
    expect(state()).toMatchObject({handoff: null, ended: null});
  });

  test("lost contact clears on reconnection, and lost access closes the pane silently", async () => {
    const {service, controller, state} = await showLive();
    service.list.mockRejectedValueOnce(failure(502));
    await controller.refresh();
    expect(state()).toMatchObject({ready: false, error: expect.stringMatching(/Lost contact/)});
    await controller.refresh();
    expect(state()).toMatchObject({ready: true, error: ""});
    service.list.mockRejectedValueOnce(failure(403));
    await controller.refresh();
    expect(state()).toMatchObject({ready: true, handoff: null, ended: null, error: ""});
  });
});
