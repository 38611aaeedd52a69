import {expect, test} from "vitest";
import type {ToolCall} from "#shared/service/records.ts";
import {testToolCall} from "#src/testing/records.ts";
import {describeTool, isPlainCommand, toolEndNote, toolErrorStatus} from "./tool-descriptions.ts";

test.each([
  ["bash", "bash: make typecheck && make test", "Check types | TypeScript | test"],
  ["bash", "bash: git diff --stat", "Inspect repository | Git | read"],
  ["other", "Shell: make contest", "Run command | Terminal | command"],
  ["local-tool", "Read: notes/plan.md", "Read file | notes/plan.md | read"],
  ["local-tool", "Reader of minds", "Reader of minds |  | tool"],
  ["apply_patch", "Edit a.ts", "Edit files | a.ts | edit"],
  ["glob", "glob: **/*", "Search files | **/* | search"],
  ["WebSearch", "ducks", "Search the web | ducks | web"],
  ["webfetch", "webfetch: https://a.example", "Browse page | https://a.example | web"],
])("describes %s “%s”", (name, title, expected) => {
  const description = describeTool(testToolCall({name, title}));
  expect(`${description.title} | ${description.detail} | ${description.kind}`).toBe(expected);
});

test.each<[Partial<ToolCall>, string, RegExp]>([
  [{signal: "SIGKILL", exitCode: 137}, "Stopped", /^$/],
  [{reason: "timeout", signal: "SIGKILL"}, "Timed out", /time limit/],
  [{output: "Exit code 2\nmore"}, "Exit code 2", /^$/],
  [{output: "Exit code 2 or so"}, "Returned an error", /^$/],
  [{exitCode: 1, reason: "no-files"}, "No files", /No files found/],
  [{exitCode: 2, reason: "no-files"}, "Exit code 2", /^$/],
  [{}, "Returned an error", /without details/],
])("explains the failure %j", (fields, status, note) => {
  const call = testToolCall({status: "error", ...fields});
  expect(toolErrorStatus(call)).toBe(status);
  expect(toolEndNote(call) ?? "").toMatch(note);
});

test("distinguishes a command line from JSON arguments", () => {
  const inputs = ["{ make; }", "[ -f a ]", '{\n  "command": "ls"\n}', '[\n  "ls"\n]'];
  expect(inputs.map(input => isPlainCommand(testToolCall({input})))).toEqual([true, true, false, false]);
});
