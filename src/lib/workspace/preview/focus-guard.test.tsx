import {expect, onTestFinished, test} from "vitest";
import {userEvent} from "vitest/browser";
import {createFocusGuard} from "./focus-guard.ts";

test("a click that a busy page reports late counts only if the user did nothing else since", async () => {
  const field = document.createElement("textarea");
  const frame = document.createElement("iframe");
  document.body.append(field, frame);
  const guard = createFocusGuard({frame: () => frame, onAbuse: () => {}});
  const stopWatching = guard.watch();
  onTestFinished(() => {
    stopWatching();
    field.remove();
    frame.remove();
  });

  const clickedAt = Date.now() - 1;
  await userEvent.type(field, "a");
  guard.reported(true, clickedAt);
  frame.focus();
  await expect.poll(() => document.activeElement).toBe(field);

  guard.reported(true, Date.now());
  frame.focus();
  await new Promise(resolve => setTimeout(resolve, 50));
  expect(document.activeElement).toBe(frame);
});
