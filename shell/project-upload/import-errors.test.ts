import {expect, test} from "vitest";
import {FULL_IMPORT_ERROR_CODES} from "#shared/bridge/project-copies.ts";
import {IMPORT_ERROR_MESSAGES, importError, oneLine, shownPath, verifyFailure} from "./import-errors.ts";

test("every error has a known code, a message and a retryable flag", () => {
  const internal = "Lumora couldn't copy this project. Try again.";
  expect(importError("SOMETHING")).toEqual({code: "INTERNAL", message: internal, retryable: false});
  expect(importError("NOT_ENOUGH_DISK")).toEqual({
    code: "NOT_ENOUGH_DISK",
    message: internal,
    retryable: false,
  });
  expect(importError("NETWORK").retryable).toBe(true);
  expect(importError("SIGNED_OUT", {retryable: false}).retryable).toBe(false);
  expect(importError("toString").code).toBe("INTERNAL");
  expect(importError("BUSY", {message: "", path: ""})).toEqual({
    code: "BUSY",
    message: "Another project is still copying. Wait for it to finish.",
    retryable: false,
  });
  expect(importError("UNSUPPORTED_PATH", {path: `a\n${"b".repeat(5000)}`}).path).toBe(
    `a ${"b".repeat(4094)}`,
  );
});

test("only errors that name a version, path or size have no default message", () => {
  expect(FULL_IMPORT_ERROR_CODES.filter(code => !IMPORT_ERROR_MESSAGES[code])).toEqual([
    "GIT_TOO_OLD",
    "UNSUPPORTED_LFS",
    "UNSUPPORTED_SUBMODULE",
    "UNSUPPORTED_NESTED_REPOSITORY",
    "UNSUPPORTED_FILE_TYPE",
    "UNSUPPORTED_PATH",
    "NOT_ENOUGH_DISK",
  ]);
});

test("external text is reduced to one short line", () => {
  expect(oneLine(" a\x00\x9b\n\u00a0\u2028b\x7f ")).toBe("a b");
  expect(oneLine(7)).toBe("");
  expect(oneLine(`${"a".repeat(299)}\u{1f41f}`)).toBe("a".repeat(299));
  expect(oneLine(`${"a".repeat(298)}\u{1f41f}`)).toHaveLength(300);
  expect(shownPath("a".repeat(160))).toBe("a".repeat(160));
  expect(shownPath(`${"a".repeat(100)}${"b".repeat(100)}`)).toBe(`${"a".repeat(70)}…${"b".repeat(70)}`);
});

const fsck = "Run git fsck --strict in this folder to find the damaged object.";
test.each([
  [null, "The server could not verify the copy.", false],
  [
    {code: "OBJECT_INVALID", details: {path: "a/b", reason: "bad tree"}},
    `The server found a damaged Git object in this copy (bad tree). ${fsck}`,
    false,
  ],
  [
    {code: "OBJECT_INVALID", path: "a/b"},
    `The server found a damaged Git object in this copy for a/b. ${fsck}`,
    false,
  ],
  [
    {code: "LFS_UNSUPPORTED"},
    "This project uses Git LFS (see .gitattributes). Lumora can't copy LFS files yet.",
    false,
  ],
  [
    {code: "SUBMODULE_UNSUPPORTED", details: {path: "lib"}},
    "lib is a Git submodule. Lumora can't copy submodules yet.",
    false,
  ],
  [
    {code: "VERIFY_TIMEOUT", retryable: "yes"},
    "The server couldn't finish checking this copy. Click the project in a few minutes to copy it again.",
    false,
  ],
  [
    {code: "VERIFY_TIMEOUT", retryable: true, message: "Too\nslow! ."},
    "The server could not verify the copy: Too slow. Try again.",
    true,
  ],
])("explains a verification failure: %j", (error, message, retryable) => {
  expect(verifyFailure(error)).toMatchObject({code: "VERIFY_FAILED", message, retryable});
});

test("keeps the path of a corrupt object alongside the reason", () => {
  expect(verifyFailure({code: "OBJECT_INVALID", details: {path: "a/b", reason: "bad"}, path: "c"}).path).toBe(
    "a/b",
  );
  expect(verifyFailure({details: {path: ""}})).not.toHaveProperty("path");
});
