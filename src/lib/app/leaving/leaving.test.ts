import {afterEach, beforeEach, expect, test, vi} from "vitest";
import type {PrepareReason, PrepareRequest} from "#shared/bridge/windows.ts";
import {beginInFlightWork, trackInFlightWork, waitForInFlightWork} from "./in-flight-work.ts";
import {createLeaveGuards} from "./leave-guards.ts";
import {createPrepareHandler, type PrepareHandlerOptions} from "./prepare-handler.ts";
import {
  flushSharedEdits,
  markSharedEdits,
  protectSharedEdits,
  SHARED_EDITS_WARNING,
  waitForSharedEditsFlush,
} from "./shared-edits.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test("runs every guard, then the tasks, then the action", async () => {
  const {addLeaveGuard, addLeaveTask, leaveWithGuards, runLeaveTasks} = createLeaveGuards();
  const steps: string[] = [];
  const step = (name: string, answer?: boolean) => async () => {
    steps.push(name);
    return answer;
  };
  const allow = (name: string) => async () => {
    steps.push(name);
    return true;
  };
  addLeaveGuard(allow("guard 1"));
  const removeGuard = addLeaveGuard(allow("guard 2"));
  addLeaveTask(step("task 1"));
  const removeTask = addLeaveTask(step("task 2", true));
  await leaveWithGuards(step("go"));
  expect(steps.splice(0)).toEqual(["guard 1", "guard 2", "task 1", "task 2", "go"]);

  let isValid = true;
  const removeRefusal = addLeaveTask(async () => {
    isValid = false;
    return steps.push("task 3");
  });
  await leaveWithGuards(step("go"), () => isValid);
  await leaveWithGuards(step("go"), () => isValid);
  expect(steps.splice(0)).toEqual([
    ...["guard 1", "guard 2", "task 1", "task 2", "task 3"],
    ...["guard 1", "guard 2"],
  ]);
  removeRefusal();

  removeTask();
  addLeaveTask(step("refusal", false));
  await leaveWithGuards(step("go"));
  expect(steps.splice(0)).toEqual(["guard 1", "guard 2", "task 1", "refusal"]);

  removeGuard();
  addLeaveTask(() => Promise.reject(new Error("broken")));
  addLeaveTask(step("last"));
  await runLeaveTasks();
  expect(steps.splice(0)).toEqual(["task 1", "refusal", "last"]);
});

test("runs one leave at a time and cancels it when the guards change", async () => {
  const {addLeaveGuard, runLeaveGuards, onLeaveGuardPrompt, announceLeaveGuard} = createLeaveGuards();
  const go = vi.fn();
  const prompted = vi.fn();
  onLeaveGuardPrompt(() => {
    throw new Error("broken");
  });
  onLeaveGuardPrompt(prompted);
  const question = Promise.withResolvers<boolean>();
  const remove = addLeaveGuard(() => {
    announceLeaveGuard();
    return question.promise;
  });
  const leaving = runLeaveGuards(go);
  await runLeaveGuards(go);
  expect([prompted.mock.calls.length, go.mock.calls.length]).toEqual([1, 0]);
  const removeLate = addLeaveGuard(async () => true);
  question.resolve(true);
  await leaving;
  expect(go).not.toHaveBeenCalled();

  const removeDuring = addLeaveGuard(async () => {
    removeLate();
    return true;
  });
  await runLeaveGuards(go);
  expect(go).not.toHaveBeenCalled();
  removeDuring();
  remove();
  const refuse = addLeaveGuard(() => Promise.reject(new Error("broken")));
  await expect(runLeaveGuards(go)).rejects.toThrow("broken");
  refuse();
  await runLeaveGuards(go);
  expect(go).toHaveBeenCalledOnce();
});

test("waits for in-flight work until the timeout", async () => {
  expect(await waitForInFlightWork(30_000)).toBe(true);
  const endSend = beginInFlightWork();
  const upload = Promise.withResolvers<string>();
  const tracked = trackInFlightWork(upload.promise);
  const [patient, hurried] = [waitForInFlightWork(30_000), waitForInFlightWork(1_000)];
  endSend();
  endSend();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(await hurried).toBe(false);
  upload.reject(new Error("refused"));
  await expect(tracked).rejects.toThrow("refused");
  expect(await patient).toBe(true);
});

/** A fake collaboration provider that syncs on demand. */
function openConnection(hasUnsyncedChanges = true) {
  const listeners = new Set<() => void>();
  const connection = {
    hasUnsyncedChanges,
    on: (_event: "unsyncedChanges", listener: () => void) => listeners.add(listener),
    off: (_event: "unsyncedChanges", listener: () => void) => listeners.delete(listener),
  };
  const sync = () => {
    connection.hasUnsyncedChanges = false;
    for (const listener of [...listeners]) listener();
  };
  return {connection, sync, listeners};
}

test("unsynced shared edits block leaving for three seconds and warn once a minute", async () => {
  const {connection, sync, listeners} = openConnection();
  const warn = vi.fn();
  const leave = () => waitForSharedEditsFlush(connection, warn);

  const held = leave();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await held).toBe(false);
  expect(warn).toHaveBeenCalledExactlyOnceWith(SHARED_EDITS_WARNING);
  vi.advanceTimersByTime(59_000);
  expect(await leave()).toBe(true);

  vi.advanceTimersByTime(2_000);
  const saved = leave();
  sync();
  expect(await saved).toBe(true);
  expect([warn.mock.calls.length, listeners.size]).toEqual([1, 0]);
});

test("a connection that is only in its handshake has no edits to lose", async () => {
  const {connection} = openConnection();
  markSharedEdits(connection, false);
  expect(await waitForSharedEditsFlush(connection, vi.fn())).toBe(true);
  markSharedEdits(connection, true);
  const held = waitForSharedEditsFlush(connection, vi.fn());
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await held).toBe(false);
});

/** A prepare handler that records each step. */
function openWindow(change: Partial<PrepareHandlerOptions> = {}) {
  const steps: string[] = [];
  const note =
    <T>(name: string, answer: T) =>
    async () => {
      steps.push(name);
      return answer;
    };
  const handler = createPrepareHandler({
    reply: async (id, reply) => void steps.push(`${id}: ${reply}`),
    guard: async () => true,
    currentLeave: () => undefined,
    flushEdits: async () => true,
    onPrompt: () => () => undefined,
    cancelSwitch: note("cancel switch", undefined),
    currentProject: () => "project",
    leaveHooks: note("leave tasks", undefined),
    settle: note("settle", true),
    railLeave: id => void steps.push(`left ${id}`),
    setWindDown: ({released, ready}) =>
      void steps.push(`draw${released ? " released" : ""}${ready ? " ready" : ""}`),
    setGuardHold: isHeld => void steps.push(isHeld ? "hold" : "free"),
    ...change,
  });
  const sendPrepare = (phase: PrepareRequest["phase"], id = "1", reason: PrepareReason = "close") =>
    handler.handle({id, reason, phase});
  return {...handler, sendPrepare, steps};
}

test("winds down in a fixed order even when steps fail", async () => {
  const order = [
    ...["cancel switch", "leave tasks", "draw released", "1: released", "settle", "left project"],
    ...["draw released ready", "1: ready"],
  ];
  const closing = openWindow();
  await closing.sendPrepare("finish");
  expect(closing.steps).toEqual(order);
  expect(closing.windingDown()).toBe(true);

  const fail = () => Promise.reject(new Error("broken"));
  const failing = openWindow({
    cancelSwitch: () => void fail().catch(() => undefined),
    leaveHooks: fail,
    settle: fail,
  });
  await failing.sendPrepare("finish");
  expect(failing.steps).toEqual(
    order.filter(step => !["cancel switch", "leave tasks", "settle"].includes(step)),
  );

  const reloading = openWindow();
  await reloading.sendPrepare("finish", "1", "reload");
  expect(reloading.steps.filter(step => step.startsWith("draw"))).toEqual(["draw", "draw ready"]);
});

test("a window that passed its guards stays inert until released", async () => {
  const {sendPrepare, steps, guardHeld} = openWindow();
  await sendPrepare("guard");
  expect(steps.splice(0)).toEqual(["hold", "1: guarded"]);
  await sendPrepare("cancelled", "another");
  expect(guardHeld()).toBe(true);
  await sendPrepare("cancelled");
  expect(steps.splice(0)).toEqual(["free"]);
  await sendPrepare("guard", "2");
  await sendPrepare("guard", "3");
  expect(steps.splice(0)).toEqual(["hold", "2: guarded", "free", "hold", "3: guarded"]);
  await sendPrepare("finish", "3");
  expect(steps.slice(-3)).toEqual(["draw released ready", "free", "3: ready"]);
});

test("a prompt requests attention once, and a refusal or failure keeps the window open", async () => {
  let prompt = () => {};
  const onPrompt = (listener: () => void) => {
    prompt = listener;
    return () => {
      prompt = () => {};
    };
  };
  const refusing = openWindow({
    onPrompt,
    guard: async () => {
      prompt();
      prompt();
      return false;
    },
  });
  await refusing.sendPrepare("guard");
  expect(refusing.steps).toEqual(["1: attention", "1: cancelled"]);
  const failing = openWindow({guard: () => Promise.reject(new Error("broken"))});
  await failing.sendPrepare("guard");
  expect(failing.steps).toEqual(["1: cancelled"]);
});

test.each([
  [true, ["1: cancelled", "1: retry"]],
  [false, ["1: cancelled"]],
])("a request during a leave is repeated only if the user leaves (%s)", async (leaves, replies) => {
  const {addLeaveGuard, runLeaveGuards, currentLeave} = createLeaveGuards();
  const question = Promise.withResolvers<boolean>();
  addLeaveGuard(() => question.promise);
  const {sendPrepare, steps} = openWindow({
    currentLeave,
    async guard() {
      let isAllowed = false;
      await runLeaveGuards(() => {
        isAllowed = true;
      });
      return isAllowed;
    },
  });
  const leave = runLeaveGuards(() => {});
  const request = sendPrepare("guard");
  await expect.poll(() => steps).toEqual(["1: cancelled"]);
  question.resolve(leaves);
  await Promise.all([leave, request]);
  expect(steps).toEqual(replies);
});

test("a request that the shell cancelled during a prompt never freezes the window", async () => {
  const question = Promise.withResolvers<boolean>();
  const {sendPrepare, steps, guardHeld} = openWindow({guard: () => question.promise});
  const pendingPrepare = sendPrepare("guard");
  await sendPrepare("cancelled");
  question.resolve(true);
  await pendingPrepare;
  expect([steps, guardHeld()]).toEqual([["1: cancelled"], false]);
});

test("closing warns about unsynced shared edits and proceeds on the next attempt", async () => {
  const {connection} = openConnection();
  const warn = vi.fn();
  const stop = protectSharedEdits(connection, warn);
  const {sendPrepare, steps} = openWindow({flushEdits: flushSharedEdits});
  const closing = sendPrepare("guard");
  await vi.advanceTimersByTimeAsync(3_000);
  await closing;
  expect(warn).toHaveBeenCalledExactlyOnceWith(SHARED_EDITS_WARNING);
  expect(steps.splice(0)).toEqual(["1: attention", "1: cancelled"]);
  await sendPrepare("guard", "2");
  expect(steps).toEqual(["hold", "2: guarded"]);
  stop();
  expect(await flushSharedEdits()).toBe(true);
});
