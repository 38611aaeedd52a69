/*
 * Checks how the transition orders two overlapping changes when the first cleanup fails and the
 * second succeeds.
 */
import {expect, test} from "vitest";
import {createDesktopAccountTransition} from "./account-transition.ts";

test("changes are serialised, each runs after its cleanup, and there is no owner during a change", async () => {
  const steps: string[] = [];
  const cleanups: PromiseWithResolvers<void>[] = [];
  const transition = createDesktopAccountTransition({
    getOwner: () => "owner-token",
    cleanup: () => {
      steps.push("cleanup");
      // The test keeps each promise, so it decides when a cleanup ends and how.
      const cleanup = Promise.withResolvers<void>();
      cleanups.push(cleanup);
      return cleanup.promise;
    },
  });
  expect([transition.getOwner(), transition.hasPending()]).toEqual(["owner-token", false]);

  const first = transition.change(() => steps.push("first"));
  const second = transition.change(() => steps.push("second"));
  await Promise.resolve();
  expect([transition.getOwner(), transition.hasPending()]).toEqual([null, true]);
  // The second change is already counted as pending, but its cleanup waits until the first change
  // has settled.
  expect(steps).toEqual(["cleanup"]);

  cleanups[0]?.reject(new Error("Desktop operation cleanup could not be confirmed."));
  await expect(first).rejects.toThrow("Desktop operation cleanup could not be confirmed.");
  // The pending count has dropped from 2 to 1, so there is still no owner.
  expect(transition.getOwner()).toBeNull();
  // "first" is missing because its cleanup rejected. The queue moves on to the second change
  // regardless.
  expect(steps).toEqual(["cleanup", "cleanup"]);

  cleanups[1]?.resolve();
  await second;
  expect(steps).toEqual(["cleanup", "cleanup", "second"]);
  expect([transition.getOwner(), transition.hasPending()]).toEqual(["owner-token", false]);
});
