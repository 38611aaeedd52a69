/*
 * Runs the file helpers against a real temporary folder that is created before each test and
 * removed afterwards. The same removal function is both under test and used for cleanup.
 */
import {execFileSync} from "node:child_process";
import {existsSync, mkdirSync, writeFileSync} from "node:fs";
import {symlink, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {setImmediate} from "node:timers/promises";
import {afterEach, beforeEach, expect, test} from "vitest";
import {makePrivateFolder, openPlainFile, removePrivateFolder, within} from "./plain-files.ts";

let folder: string;
beforeEach(async () => {
  folder = await makePrivateFolder("lumora-test-");
});
// One test removes the folder itself, so removal must also succeed when the path no longer exists.
afterEach(() => removePrivateFolder(folder));

test("openPlainFile rejects a symlink and does not block on a FIFO without a writer", async () => {
  await writeFile(join(folder, "real"), "text");
  await symlink("real", join(folder, "link"));
  execFileSync("mkfifo", [join(folder, "pipe")]);

  await expect(openPlainFile(join(folder, "link"))).rejects.toMatchObject({code: "ELOOP"});
  // Opening a FIFO for reading normally waits for a writer. The open succeeds here, so callers
  // have to check isFile themselves.
  await using pipe = await openPlainFile(join(folder, "pipe"));
  expect((await pipe.stat()).isFile()).toBe(false);
});

test("within matches a folder and its descendants only", () => {
  expect(within("/a/b", "/a/b")).toBe(true);
  // "..c" is an ordinary name that merely starts with two dots, not a step to the parent.
  expect(within("/a/b", "/a/b/..c")).toBe(true);
  expect(within("/a/b", "/a/bc")).toBe(false);
  expect(within("/a/b", "/a")).toBe(false);
  expect(within("/", "/a")).toBe(true);
});

test("removes a large folder with a bounded number of requests in flight", async () => {
  const objects = join(folder, "archive", "objects");
  mkdirSync(objects, {recursive: true});
  for (let index = 0; index < 1000; index++) writeFileSync(join(objects, `${index}`), "");

  let peak = 0;
  const removal = removePrivateFolder(folder).then(() => "done");
  // Samples the pending file requests once per turn of the event loop. The immediate resolves to
  // undefined, so the loop runs until the removal yields "done".
  do peak = Math.max(peak, process.getActiveResourcesInfo().filter(type => type.startsWith("FSReq")).length);
  while ((await Promise.race([removal, setImmediate()])) !== "done");
  expect(existsSync(folder)).toBe(false);
  // A peak of zero would mean that the sampling saw nothing, which would make the upper bound
  // meaningless.
  expect(peak).toBeGreaterThan(0);
  expect(peak).toBeLessThan(100);
});

test("removal does not follow symlinks, whether inside the folder or in its place", async () => {
  for (const name of ["kept", "removed"]) mkdirSync(join(folder, name));
  await writeFile(join(folder, "kept", "file"), "");
  // One link sits inside a removed folder and the other is itself the path to remove. Both lead to
  // "kept", whose file must survive.
  await symlink("../kept", join(folder, "removed", "link"));
  await symlink("kept", join(folder, "link"));
  for (const name of ["removed", "link"]) {
    await removePrivateFolder(join(folder, name));
    expect(existsSync(join(folder, name))).toBe(false);
  }
  expect(existsSync(join(folder, "kept", "file"))).toBe(true);
});
