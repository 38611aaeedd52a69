import {afterEach, beforeEach, expect, test, vi} from "vitest";
import type {DictationView} from "#shared/bridge/device.ts";
import {DictationController} from "./dictation-controller.ts";
import {fakeDictation} from "./testing/fake-dictation.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

async function setUp() {
  const shell = fakeDictation();
  const onFinal = vi.fn();
  const controller = new DictationController(shell.bridge, onFinal);
  const release = controller.attach();
  await vi.advanceTimersByTimeAsync(0);
  return {...shell, controller, release, onFinal, state: () => controller.getSnapshot().recording?.state};
}

test("keeps polling after a failure, delivers the text once and then stops", async () => {
  const {controller, bridge, change, onFinal} = await setUp();
  await controller.start();
  bridge.getDictation.mockRejectedValueOnce(new Error("Busy."));
  await vi.advanceTimersByTimeAsync(200);
  expect(controller.getSnapshot().error).toBe("Could not check dictation. Busy.");
  change({state: "complete", finalText: "low tide"});
  await vi.advanceTimersByTimeAsync(1000);
  expect([onFinal.mock.calls, controller.getSnapshot().error, vi.getTimerCount()]).toEqual([
    [["low tide"]],
    "",
    0,
  ]);
});

test("a slow poll neither overwrites a stop nor ends the polling", async () => {
  const {controller, bridge, change, onFinal, state} = await setUp();
  await controller.start();
  const slow = Promise.withResolvers<DictationView>();
  const stale = change({interimText: "high"});
  bridge.getDictation.mockReturnValueOnce(slow.promise);
  bridge.stopDictation.mockImplementationOnce(async () => change({state: "stopping"}));
  await vi.advanceTimersByTimeAsync(200);
  await controller.stop();
  await vi.advanceTimersByTimeAsync(1000);
  slow.resolve(stale);
  await vi.advanceTimersByTimeAsync(0);
  expect([state(), bridge.getDictation.mock.calls.length]).toEqual(["stopping", 1]);
  change({state: "complete", finalText: "high tide"});
  await vi.advanceTimersByTimeAsync(200);
  expect(onFinal).toHaveBeenCalledOnce();
});

test("a cancel discards a text that the shell has already completed", async () => {
  const {controller, change, onFinal} = await setUp();
  await controller.start();
  change({state: "complete", finalText: "high tide"});
  await controller.cancel();
  expect(controller.getSnapshot().recording).toMatchObject({state: "cancelled", finalText: ""});
  expect(onFinal).not.toHaveBeenCalled();
});

test("a start that fails keeps its reason and can still be cancelled", async () => {
  const {controller, bridge, state} = await setUp();
  bridge.startDictation.mockRejectedValueOnce(new Error("Lost."));
  bridge.getDictation.mockRejectedValue(new Error("Unknown id."));
  await controller.start();
  await vi.advanceTimersByTimeAsync(400);
  expect([state(), controller.getSnapshot().error]).toEqual([
    "starting",
    "The start is unconfirmed. You can cancel safely. Lost.",
  ]);
  await controller.cancel();
  expect(state()).toBe("cancelled");
});

test("survives a release and attach in one task, and cancels after the last release", async () => {
  const {controller, bridge, release} = await setUp();
  await controller.start();
  release();
  const releaseAgain = controller.attach();
  release();
  await vi.advanceTimersByTimeAsync(200);
  expect([bridge.cancelDictation.mock.calls.length, bridge.getDictation.mock.calls.length]).toEqual([0, 1]);
  releaseAgain();
  await vi.advanceTimersByTimeAsync(0);
  controller.attach();
  expect([bridge.cancelDictation.mock.calls.length, vi.getTimerCount()]).toEqual([1, 0]);
});
