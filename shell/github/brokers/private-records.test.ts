import {chmodSync, linkSync, readdirSync, renameSync, symlinkSync, writeFileSync} from "node:fs";
import {dirname, join} from "node:path";
import {expect, test, vi} from "vitest";
import {writeNewFile} from "#shell/files/private-files.ts";
import {socketFolder} from "../testing/socket-folder.ts";
import {CredentialsUnavailableError} from "./broker-error.ts";
import {readPrivateJSON, writePrivateJSON} from "./private-records.ts";

vi.mock(import("#shell/files/private-files.ts"), {spy: true});

async function writeRecord(): Promise<string> {
  const file = join(await socketFolder(), "record.json");
  await writePrivateJSON(file, {a: 1});
  return file;
}

test("never replaces a record", async () => {
  const file = await writeRecord();
  await expect(writePrivateJSON(file, {a: 2})).rejects.toMatchObject({code: "EEXIST"});
  expect(await readPrivateJSON(file)).toEqual({a: 1});
  expect(readdirSync(dirname(file))).toEqual(["record.json"]);
});

test("a full disk leaves no partial record", async () => {
  const folder = await socketFolder();
  vi.mocked(writeNewFile).mockImplementationOnce(async path => {
    writeFileSync(path, "");
    throw new Error("ENOSPC");
  });
  await expect(writePrivateJSON(join(folder, "record.json"), {a: 1})).rejects.toThrow("ENOSPC");
  expect(readdirSync(folder)).toEqual([]);
});

test("reads a record whose temporary name survived a crash", async () => {
  const file = await writeRecord();
  linkSync(file, `${file}.crashed.tmp`);
  writeFileSync(`${file}.in-progress.tmp`, "");
  expect(await readPrivateJSON(file)).toEqual({a: 1});
  expect(readdirSync(dirname(file))).toEqual(["record.json", "record.json.in-progress.tmp"]);
});

test.each<[string, (file: string) => void]>([
  ["is group-readable", file => chmodSync(file, 0o640)],
  ["is in a folder that others can enter", file => chmodSync(dirname(file), 0o701)],
  ["has a second hard link", file => linkSync(file, `${file}.copy`)],
  ["exceeds 64 KiB", file => writeFileSync(file, "{}".padEnd(65_537))],
  [
    "is a symlink",
    file => {
      renameSync(file, `${file}.real`);
      symlinkSync(`${file}.real`, file);
    },
  ],
])("refuses a record that %s", async (_, tamper) => {
  const file = await writeRecord();
  tamper(file);
  await expect(readPrivateJSON(file)).rejects.toThrow(CredentialsUnavailableError);
});
