import {expect, test, vi} from "vitest";
import {type BriefRunOptions, runBriefly, TimeoutError} from "./brief-run.ts";
import {createDiskCheck} from "./disk-check.ts";

test("a program that will not end is left behind when its time is up", async () => {
  // What it leaves running keeps its output open, as a program that the system cannot end does.
  const stubborn = ["-c", "setsid sleep 20 & wait"];
  await expect(runBriefly("sh", stubborn, {timeoutMs: 50, maxBytes: 99})).rejects.toThrow(TimeoutError);
  expect(await runBriefly("sh", ["-c", "echo done"], {timeoutMs: 9_000, maxBytes: 99})).toBe("done\n");
  await expect(runBriefly("sh", ["-c", "echo too much"], {timeoutMs: 9_000, maxBytes: 5})).rejects.toThrow();
});

/** Looks at folders as the program does, but never has an answer for one that is asleep. */
const look = async (program: string, args: readonly string[], options: BriefRunOptions) => {
  if (args.includes("/asleep/.")) throw new TimeoutError();
  return await runBriefly(program, args, {...options, timeoutMs: 9_000});
};

test("only the folders on a disk that does not answer are silent", async () => {
  const disks = createDiskCheck({run: look});
  expect(await disks.silentFolders(["/", "/missing", "/asleep"])).toEqual(new Set(["/asleep"]));
  expect(await disks.isAnswering("/missing")).toBe(true);
});

test("a disk that answered is not asked again for a while", async () => {
  let time = 0;
  const run = vi.fn(async () => "");
  const disks = createDiskCheck({run, now: () => time});
  await disks.silentFolders(["/a", "/b"]);
  time = 29_999;
  expect(await disks.isAnswering("/b")).toBe(true);
  expect(run).toHaveBeenCalledTimes(1);
  time = 30_000;
  run.mockRejectedValueOnce(new TimeoutError());
  expect(await disks.isAnswering("/b")).toBe(false);
  expect(run).toHaveBeenLastCalledWith("ls", ["-d", "/b/."], expect.objectContaining({timeoutMs: 10_000}));
});
