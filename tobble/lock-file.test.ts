import {spawnSync} from "node:child_process";
import {readdirSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {setImmediate as nextTurn} from "node:timers/promises";
import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {takeLock} from "./lock-file.ts";

test("only one of several contenders replaces the lock of a killed process", async () => {
  const folder = testFolder();
  const file = join(folder, "lock");
  const pid = String(spawnSync("true").pid);
  for (let round = 0; round < 50; round++) {
    writeFileSync(file, pid);
    const contenders = Array.from({length: 10}, async (_, turns) => {
      for (let turn = 0; turn < turns; turn++) await nextTurn();
      return await takeLock(file, 60_000);
    });
    const [lock, ...others] = (await Promise.all(contenders)).filter(Boolean);
    expect(others).toEqual([]);
    await lock?.[Symbol.asyncDispose]();
  }
  expect(readdirSync(folder)).toEqual([]);
});
