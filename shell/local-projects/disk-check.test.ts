import {expect, test, vi} from "vitest";
import {type BriefRunOptions, runBriefly, TimeoutError} from "./brief-run.ts";
import {createDiskCheck} from "./disk-check.ts";

test("abandons an unkillable process at the timeout", async () => {
  // A child in a process group of its own keeps stdout open, like a process stuck in uninterruptible I/O.
  const unkillable = ["-c", "perl -e 'setpgrp; sleep 20' & wait"];
  await expect(runBriefly("sh", unkillable, {timeoutMs: 50, maxBytes: 99})).rejects.toThrow(TimeoutError);
  expect(await runBriefly("sh", ["-c", "echo done"], {timeoutMs: 9_000, maxBytes: 99})).toBe("done\n");
  await expect(runBriefly("sh", ["-c", "echo too much"], {timeoutMs: 9_000, maxBytes: 5})).rejects.toThrow();
});

/** Runs the real probe, except that it times out for a folder on a sleeping disk. */
const fakeProbe = async (program: string, args: readonly string[], options: BriefRunOptions) => {
  if (args.includes("/asleep/.")) throw new TimeoutError();
  return await runBriefly(program, args, {...options, timeoutMs: 9_000});
};

test("reports only the folders on an unresponsive disk", async () => {
  const disks = createDiskCheck({run: fakeProbe});
  expect(await disks.unresponsiveFolders(["/", "/missing", "/asleep"])).toEqual(new Set(["/asleep"]));
  expect(await disks.isResponsive("/missing")).toBe(true);
});

test("caches a successful probe for a while", async () => {
  let time = 0;
  const run = vi.fn(async () => "");
  const disks = createDiskCheck({run, now: () => time});
  await disks.unresponsiveFolders(["/a", "/b"]);
  time = 29_999;
  expect(await disks.isResponsive("/b")).toBe(true);
  expect(run).toHaveBeenCalledTimes(1);
  time = 30_000;
  run.mockRejectedValueOnce(new TimeoutError());
  expect(await disks.isResponsive("/b")).toBe(false);
  expect(run).toHaveBeenLastCalledWith("ls", ["-d", "/b/."], expect.objectContaining({timeoutMs: 10_000}));
});
