import {readFileSync, statSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {permissionPreferences} from "./permission-preferences.ts";

const hash = (index: number) => index.toString(16).padStart(64, "0");

function fileWith(content: object): string {
  const file = join(testFolder(), "preferences.json");
  writeFileSync(file, JSON.stringify(content));
  return file;
}

test("drops the oldest hash when the file is full", () => {
  const allowed = Array.from({length: 4096}, (_, index) => hash(index));
  const file = fileWith({version: 1, allowed});
  permissionPreferences(file).set(hash(4096), true);
  expect(JSON.parse(readFileSync(file, "utf8"))).toEqual({
    version: 1,
    allowed: [...allowed.slice(1), hash(4096)],
  });
  expect(statSync(file).mode & 0o777).toBe(0o600);
});

test.each([
  {version: 2, allowed: [hash(1)]},
  {version: 1, allowed: [hash(1), "short"]},
  {version: 1, allowed: [hash(1)], extra: true},
])("ignores a malformed file as a whole (%#)", content => {
  expect(permissionPreferences(fileWith(content)).has(hash(1))).toBe(false);
});
