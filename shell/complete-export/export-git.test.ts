import {chmodSync, existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync} from "node:fs";
import {open} from "node:fs/promises";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterAll, afterEach, expect, test, vi} from "vitest";
import {isRunning} from "#shared/processes/testing/is-running.ts";
import {GitFailure, requireGit, runGit, sleep} from "./export-git.ts";

const folder = mkdtempSync(join(tmpdir(), "lumora-export-git-"));
const never = new AbortController().signal;
let programs = 0;
afterEach(() => vi.useRealTimers());
afterAll(() => rmSync(folder, {recursive: true, force: true}));

/** Returns run options whose PATH resolves `git` to this shell script. */
function fakeGit(script: string) {
  const path = join(folder, `program-${++programs}`);
  mkdirSync(path);
  writeFileSync(join(path, "git"), `#!/bin/sh\n${script}\n`);
  chmodSync(join(path, "git"), 0o755);
  return {cwd: folder, env: {PATH: `${path}:/usr/bin:/bin`}};
}

test("passes input and returns the output and accepted exit codes", async () => {
  const result = await runGit(never, ["one"], {
    ...fakeGit('cat; echo "$#:$1" >&2; exit 1'),
    input: "text",
    ok: [0, 1],
    raw: true,
  });
  expect(result).toMatchObject({code: 1, stderr: "1:one\n"});
  expect(result.stdout.toString()).toBe("text");

  await using file = await open(join(folder, "output"), "wx");
  await file.write("header\n");
  await runGit(never, [], {...fakeGit("echo body"), outputFile: file.fd});
  expect(readFileSync(join(folder, "output"), "utf8")).toBe("header\nbody\n");
});

test("maps an unexpected exit code by the caller's rule, unless the disk is full", async () => {
  const failing = fakeGit("echo 'broken pipe of dreams' >&2; exit 128");
  await expect(runGit(never, [], {...failing, failure: "REPOSITORY_DAMAGED"})).rejects.toMatchObject({
    code: "REPOSITORY_DAMAGED",
  });
  await expect(runGit(never, [], failing)).rejects.toEqual(new GitFailure(128));
  await expect(
    runGit(never, [], {...fakeGit("echo 'No space left on device' >&2; exit 1"), failure: "INTERNAL"}),
  ).rejects.toMatchObject({code: "NOT_ENOUGH_DISK"});
  await expect(runGit(never, [], {cwd: folder, env: {PATH: folder}})).rejects.toMatchObject({
    code: "GIT_UNAVAILABLE",
  });
});

test("a throwing consumer or too much output stops the run", async () => {
  const endless = fakeGit("while :; do echo 0123456789; done");
  await expect(runGit(never, [], {...endless, maxStdout: 1000})).rejects.toMatchObject({code: "INTERNAL"});
  const onStdout = () => {
    throw new Error("malformed");
  };
  await expect(runGit(never, [], {...endless, onStdout})).rejects.toThrow("malformed");
});

test("cancelling kills the process and its descendants", async () => {
  const controller = new AbortController();
  const pids = join(folder, "pids");
  const run = runGit(controller.signal, [], {
    ...fakeGit(`sleep 100 & echo "$$ $!" > ${pids}.part; mv ${pids}.part ${pids}; wait`),
  });
  await expect.poll(() => existsSync(pids)).toBe(true);
  controller.abort();
  await expect(run).rejects.toMatchObject({code: "CANCELLED"});
  const [program, grandchild] = readFileSync(pids, "utf8").trim().split(" ").map(Number);
  expect(isRunning(program)).toBe(false);
  // A killed process closes its pipes just before the kernel marks it as exited.
  await expect.poll(() => isRunning(grandchild)).toBe(false);
  await expect(runGit(controller.signal, [], fakeGit("exit 0"))).rejects.toMatchObject({code: "CANCELLED"});
});

test("short commands time out after a minute, streamed ones after five idle minutes", async () => {
  vi.useFakeTimers({toFake: ["setTimeout", "clearTimeout"]});
  const chattyGit = fakeGit("echo started; sleep 100");
  const run = (streamed: boolean) => {
    let onOutput: () => void = () => {};
    const started = new Promise<void>(resolve => {
      onOutput = resolve;
    });
    const result = runGit(never, [], {...chattyGit, streamed, onStdout: () => onOutput()});
    result.catch(() => {});
    return {result, started};
  };
  const short = run(false);
  await short.started;
  vi.advanceTimersByTime(60_000);
  await expect(short.result).rejects.toMatchObject({code: "INTERNAL"});

  vi.advanceTimersByTime(0);
  const long = run(true);
  vi.advanceTimersByTime(200_000);
  await long.started;
  vi.advanceTimersByTime(299_999);
  expect(vi.getTimerCount()).toBe(1);
  vi.advanceTimersByTime(1);
  await expect(long.result).rejects.toMatchObject({code: "INTERNAL"});
  expect(vi.getTimerCount()).toBe(0);
});

test("requireGit enforces the minimum Git version", async () => {
  const session = {signal: never, probe: folder};
  const version = (text?: string) => requireGit(session, text);
  expect(await version("git version 2.39.5 (Apple Git-154)")).toBe("2.39.5");
  expect(await version("git version 2.38")).toBe("2.38.0");
  expect(await version("git version 3.0.1")).toBe("3.0.1");
  expect(await version()).toMatch(/^\d+\.\d+\.\d+$/);
  await expect(version("git version 2.37.1")).rejects.toThrow("Git 2.37.1 is too old to copy this project.");
  await expect(version("no version")).rejects.toMatchObject({code: "GIT_UNAVAILABLE"});
  await expect(requireGit({...session, probe: join(folder, "missing")})).rejects.toMatchObject({
    code: "GIT_UNAVAILABLE",
  });
});

test("sleep rejects as soon as it is aborted", async () => {
  const controller = new AbortController();
  const wait = sleep(1e9, controller.signal);
  controller.abort();
  await expect(wait).rejects.toMatchObject({code: "CANCELLED"});
  await expect(sleep(0, controller.signal)).rejects.toMatchObject({code: "CANCELLED"});
  await sleep(0, never);
});
