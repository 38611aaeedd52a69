import {expect, test} from "vitest";
import {isSameDirectory} from "./folder-identity.ts";

const CREATED_AT = 1_700_000_001_234.5;
const directory = (inode: number, createdAt: number) => ({path: "/demo", inode, createdAt, changedAt: 0});

test.each([
  ["restored from a disk that stores whole seconds", 1_700_000_001_000, true],
  ["restored from a disk that stores every other second", 1_700_000_000_000, true],
  ["new", CREATED_AT + 500, false],
  ["new, on a disk that stores whole seconds", 1_700_000_004_000, false],
  ["on a disk that stores no creation times", 0, undefined],
])("recognises a directory that is %s", (_, createdAt, isSame) => {
  expect(isSameDirectory(directory(1, CREATED_AT), directory(2, createdAt))).toBe(isSame);
});
