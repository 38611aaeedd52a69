import {expect, onTestFinished, test, vi} from "vitest";
import {setFishCollector} from "#src/lib/account/fish-catching.ts";
import {renderSignedIn} from "#src/testing/render-signed-in.tsx";
import {RunSwimmer} from "./run-swimmer.tsx";

test("a primary press catches the fish, which returns after six seconds", async () => {
  setFishCollector("ada");
  const {container} = await renderSignedIn(<RunSwimmer seed="m" />);
  vi.useFakeTimers({toFake: ["setTimeout", "clearTimeout"]});
  onTestFinished(() => {
    vi.useRealTimers();
    setFishCollector(null);
  });
  const press = (button: number) =>
    container
      .querySelector(".run-swimmer")
      ?.dispatchEvent(new PointerEvent("pointerdown", {bubbles: true, button}));

  press(2);
  press(0);
  await expect.poll(() => container.textContent).toMatch(/^New! /);
  press(0);
  await vi.advanceTimersByTimeAsync(6000);
  await expect.poll(() => container.textContent).toBe("");
  press(0);
  await expect.poll(() => container.textContent).toMatch(/^\+1 /);
  expect(localStorage.getItem("orbelle:user:ada:fish-collection:v1")).toMatch(/:2}$/);
});
