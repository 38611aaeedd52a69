import {expect, test} from "vitest";
import {connectFailure} from "./connect-errors.ts";
import {connectRemarks, oneLine} from "./tool-output.ts";

const exited = {code: 0, spawnError: false, timedOut: false, cancelled: false, stdout: "", stderr: ""};
const TRY_AGAIN = "That did not work. Try again.";

test.for([
  [
    6,
    "\ntobble: GitHub refused the push; run tobble connect again",
    "GITHUB_REFUSED",
    "GitHub refused the push.",
    true,
  ],
  [6, "tobble: No access, once it is granted, run tobble hooks", "GITHUB_REFUSED", "No access.", true],
  [6, "", "GITHUB_REFUSED", TRY_AGAIN, true],
  [7, "noise\ntobble: GitHub sign-in needed", "SIGN_IN", "GitHub sign-in needed. Sign in", false],
  [7, "remote: tobble: GitHub sign-in needed", "UNREACHABLE", "Can't reach GitHub", true],
  [
    8,
    "look like credentials:\n  a\n   nested\n  ... and 2 more\n  b\n  c\n  d",
    "REFUSED",
    "commits (a, b, c): remove",
    false,
  ],
  [8, "These LOOK LIKE CREDENTIALS", "REFUSED", "unpushed commits: remove", false],
  [8, "tobble: A lock file is busy", "REFUSED", "Git is busy", true],
  [
    9,
    "tobble: No commits yet. Fix: commit, then run tobble connect.",
    "NOT_CONNECTED",
    "No commits yet.",
    false,
  ],
  [127, "tobble: Lumora not found.", "INTERNAL", TRY_AGAIN, true],
  [null, "", "INTERNAL", TRY_AGAIN, true],
] as const)("maps exit code %s with %j", ([exitCode, stderr, code, text, retryable]) => {
  const error = connectFailure({...exited, code: exitCode, stderr});
  expect(error).toEqual({code, retryable, message: expect.stringContaining(text)});
  expect(error.message).not.toMatch(/tobble|Fix:/);
});

test("oneLine strips escapes and invisible characters, and never splits a surrogate pair", () => {
  expect(oneLine(" \x1b[1;31ma\x1b]0;title\x07b\x1bM\u202e\ufeffc\t\0\x9b\u00a0d\n")).toBe("abc d");
  expect(oneLine("ab😀", 3)).toBe("ab");
});

test("picks the first warning and the privacy note from the output", () => {
  const stdout = `This repository is publicly listed\nWarning: ${"x".repeat(500)}\nWarning: 2\nThis repository is public: kept`;
  expect(connectRemarks(stdout)).toEqual({
    warning: `Warning: ${"x".repeat(391)}`,
    note: "This repository is public: kept",
  });
});
