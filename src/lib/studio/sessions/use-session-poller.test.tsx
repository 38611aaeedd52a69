import {expect, onTestFinished, test, vi} from "vitest";
import {renderHook} from "vitest-browser-react";
import {createStore} from "#src/lib/state/store.ts";
import {useSessionPoller} from "./use-session-poller.ts";

test("polls fast only while a reply is active or user input is awaited, and stops with its scope", async () => {
  vi.useFakeTimers({toFake: ["setTimeout", "clearTimeout", "Date"]});
  onTestFinished(() => void vi.useRealTimers());
  const controller = {state: createStore(false), refresh: vi.fn(async () => undefined), dispose: vi.fn()};
  const {rerender, unmount} = await renderHook((active: boolean = false) =>
    useSessionPoller(
      {roomId: "r", threadId: "t", token: "token"},
      {create: () => controller, active, isWaiting: ({state}) => state.get()},
    ),
  );
  const refreshesWithin = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    const count = controller.refresh.mock.calls.length;
    controller.refresh.mockClear();
    return count;
  };

  expect(await refreshesWithin(9999)).toBe(1);
  await rerender(true);
  expect(await refreshesWithin(3000)).toBe(3);

  controller.state.set(true);
  await rerender(false);
  expect(await refreshesWithin(3000)).toBe(2);
  controller.state.set(false);
  expect(await refreshesWithin(11_000)).toBe(1);

  window.dispatchEvent(new Event("online"));
  expect(await refreshesWithin(0)).toBe(1);
  await unmount();
  expect(await refreshesWithin(60_000)).toBe(0);
  expect(controller.dispose).toHaveBeenCalledOnce();
});
