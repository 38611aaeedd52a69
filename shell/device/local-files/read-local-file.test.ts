import {execFileSync} from "node:child_process";
import {appendFileSync, symlinkSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test, vi} from "vitest";
import * as plainFiles from "#shared/files/plain-files.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {readLocalFile} from "./read-local-file.ts";

const LIMIT = 8_388_608;

test("reads regular files up to the limit, and refuses everything else without blocking", async () => {
  const home = testFolder();
  writeFileSync(join(home, "full"), Buffer.alloc(LIMIT));
  writeFileSync(join(home, "over"), Buffer.alloc(LIMIT + 1));
  writeFileSync(join(home, "empty"), "");
  writeFileSync(join(home, "two\nlines"), "");
  symlinkSync("empty", join(home, "link"));
  symlinkSync(".", join(home, "folder-link"));
  execFileSync("mkfifo", [join(home, "pipe")]);

  const cases: [unknown, number | string][] = [
    [join(home, "full"), LIMIT],
    ["~/folder-link/empty", 0],
    ["~/over", "too-large"],
    ["~/pipe", "not-regular"],
    ["/dev/zero", "not-regular"],
    [home, "not-regular"],
    ...["~/link", "~/missing", "~/two\nlines", "~empty", "package.json", 1].map((path): [unknown, string] => [
      path,
      "not-readable",
    ]),
  ];
  for (const [path, expected] of cases) {
    const outcome = await readLocalFile(path, {home}).then(
      bytes => bytes.length,
      error => error.message,
    );
    expect(outcome, String(path)).toBe(expected);
  }
});

test("refuses a file that grows during the read", async () => {
  const path = join(testFolder(), "log");
  writeFileSync(path, "first");
  const file = await plainFiles.openPlainFile(path);
  const status = await file.stat();
  vi.spyOn(file, "stat").mockImplementation(async () => {
    appendFileSync(path, " second");
    return status;
  });
  vi.spyOn(plainFiles, "openPlainFile").mockResolvedValueOnce(file);
  await expect(readLocalFile(path)).rejects.toThrow("too-large");
  expect(file.fd).toBe(-1);
});
