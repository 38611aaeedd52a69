import {chmodSync, mkdirSync, mkdtempSync, rmSync, writeFileSync} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {runBriefly, TookTooLong} from "./brief-run.ts";
import {createDiskCheck} from "./disk-check.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "lumora-disks-"));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, {recursive: true, force: true});
});

test("a program that will not end is left behind when its time is up", async () => {
  // What it leaves running keeps its output open, as a program that the system cannot end does.
  const stubborn = ["-c", "setsid sleep 2 & wait"];
  const start = performance.now();
  await expect(runBriefly("sh", stubborn, {timeoutMs: 50, maxBytes: 99})).rejects.toThrow(TookTooLong);
  expect(performance.now() - start).toBeLessThan(1_000);
  expect(await runBriefly("sh", ["-c", "echo done"], {timeoutMs: 9_000, maxBytes: 99})).toBe("done\n");
  await expect(runBriefly("sh", ["-c", "echo too much"], {timeoutMs: 9_000, maxBytes: 5})).rejects.toThrow();
});

test("only the folders on a disk that does not answer are silent", async () => {
  const program = join(folder, "ls");
  writeFileSync(program, '#!/bin/sh\ncase "$*" in *asleep*) exec /bin/sleep 5;; esac\nexec /bin/ls "$@"\n');
  chmodSync(program, 0o755);
  mkdirSync(join(folder, "awake"));
  const awake = join(folder, "awake");
  const missing = join(folder, "missing");
  const asleep = join(folder, "asleep");
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  const disks = createDiskCheck({patienceMs: 400});
  expect(await disks.silentFolders([awake, missing, asleep])).toEqual(new Set([asleep]));
  expect(await disks.isAnswering(missing)).toBe(true);
});

test("a disk that answered is not asked again for a while", async () => {
  let time = 0;
  const ask = vi.fn(async () => true);
  const disks = createDiskCheck({ask, now: () => time});
  await disks.silentFolders(["/a", "/b"]);
  time = 29_999;
  expect(await disks.isAnswering("/b")).toBe(true);
  expect(ask).toHaveBeenCalledTimes(1);
  time = 30_000;
  ask.mockResolvedValueOnce(false);
  expect(await disks.isAnswering("/b")).toBe(false);
  expect(ask).toHaveBeenLastCalledWith(["/b"], 10_000);
});
