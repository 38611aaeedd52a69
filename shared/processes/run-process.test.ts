import {PassThrough} from "node:stream";
import {text} from "node:stream/consumers";
import {afterEach, expect, test, vi} from "vitest";
import {type ProcessOptions, runProcess} from "./run-process.ts";
import {isRunning} from "./testing/is-running.ts";

afterEach(() => vi.useRealTimers());

const sh = (script: string, options: Partial<ProcessOptions> = {}) =>
  runProcess("sh", ["-c", script], {timeoutMs: null, stdout: {}, stderr: {}, ...options});

/** Starts a script under fake timers and waits for the process id that it prints to stderr when it is ready. */
async function started(script: string, options: Partial<ProcessOptions>) {
  vi.useFakeTimers({toFake: ["setTimeout", "clearTimeout"]});
  const ready = Promise.withResolvers<number>();
  const result = sh(script, {...options, stderr: {onData: chunk => ready.resolve(Number(chunk))}});
  return {result, pid: await ready.promise};
}

test("passes input and returns the exit code and both outputs", async () => {
  const result = await sh("cat; echo problem >&2; exit 3", {input: "text"});
  expect(result).toMatchObject({code: 3, failure: undefined, timedOut: false});
  expect([`${result.stdout}`, `${result.stderr}`]).toEqual(["text", "problem\n"]);
  expect(await sh("cat")).toMatchObject({code: 0});
  expect(await sh("exit 0", {input: Buffer.alloc(1 << 22)})).toMatchObject({code: 0, failure: undefined});
  expect(await sh("kill -9 $$")).toMatchObject({code: null, failure: undefined});
});

test.for([
  ["a missing program", "/missing/program"],
  ["a name that spawn rejects synchronously", "a\0b"],
] as const)("reports %s as a spawn failure and ends the output stream", async ([, program]) => {
  const stdout = new PassThrough();
  const result = await runProcess(program, [], {timeoutMs: 60_000, input: ["text"], stdout});
  expect(result).toMatchObject({code: null, failure: {kind: "spawn"}});
  expect(await text(stdout)).toBe("");
});

test("an output cap stops the run, or truncates when asked to", async () => {
  expect((await sh("printf 12345", {stdout: {maxBytes: 5}})).failure).toBeUndefined();
  expect((await sh("yes >&2", {stderr: {maxBytes: 5}})).failure).toEqual({
    kind: "output-limit",
    stream: "stderr",
  });
  const truncated = await sh("head -c 1048576 /dev/zero", {stdout: {maxBytes: 70_000, truncate: true}});
  expect([truncated.code, truncated.failure, truncated.stdout.length]).toEqual([0, undefined, 70_000]);
});

test("a throwing input or consumer stops the run with its error", async () => {
  const cause = new Error("broken");
  const fail = () => {
    throw cause;
  };
  function* input() {
    yield "first";
    fail();
  }
  expect((await sh("sleep 100", {input: input()})).failure).toEqual({kind: "input", cause});
  expect((await sh("yes", {stdout: {onData: fail}})).failure).toEqual({kind: "consumer", cause});
});

test("aborting stops a run whose output stream is no longer read, and prevents later runs", async () => {
  const controller = new AbortController();
  const stdout = new PassThrough();
  const result = sh("yes", {stdout, signal: controller.signal});
  await expect.poll(() => stdout.writableNeedDrain).toBe(true);
  controller.abort();
  expect((await result).failure).toEqual({kind: "aborted"});
  const spawn = vi.fn();
  expect((await sh("true", {spawn, signal: controller.signal})).failure).toEqual({kind: "aborted"});
  expect(spawn).not.toHaveBeenCalled();
});

test("a timeout sends SIGTERM, then kills the group even though the child has exited", async () => {
  const descendant = `sh -c 'trap "" TERM; echo $$ >&2; exec sleep 100 >&- 2>&-'`;
  const {result, pid} = await started(`trap 'echo bye; exit 0' TERM; ${descendant} & wait`, {
    timeoutMs: 1000,
    killGraceMs: 3000,
  });
  vi.advanceTimersByTime(1000);
  expect(await result).toMatchObject({code: 0, timedOut: true, failure: {kind: "timeout"}});
  expect(`${(await result).stdout}`).toBe("bye\n");
  expect(isRunning(pid)).toBe(true);
  vi.advanceTimersByTime(3000);
  await expect.poll(() => isRunning(pid)).toBe(false);
});

test("a child that shares our group is stopped with its descendants", async () => {
  const {result, pid} = await started(`trap "" TERM; sh -c 'echo $$ >&2; exec sleep 100' & wait; sleep 100`, {
    timeoutMs: 1000,
    killGraceMs: 3000,
    shareGroup: true,
  });
  vi.advanceTimersByTime(1000);
  await expect.poll(() => isRunning(pid)).toBe(false);
  vi.advanceTimersByTime(3000);
  expect(await result).toMatchObject({code: null, timedOut: true});
});

test("a descendant that keeps the pipes open delays the result only by the close grace", async ({
  onTestFinished,
}) => {
  const {result, pid} = await started("sleep 100 & echo $! >&2; exit 4", {closeGraceMs: 500});
  onTestFinished(() => void process.kill(pid));
  await expect
    .poll(() => vi.advanceTimersByTime(500) && Promise.race([result, "pending"]))
    .toMatchObject({code: 4, failure: undefined});
  expect(isRunning(pid)).toBe(true);
});
