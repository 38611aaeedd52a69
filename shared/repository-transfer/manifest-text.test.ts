/*
 * Checks the incremental manifest parser against `JSON.parse` for accepted text, and against fixed
 * error messages for text it must reject. Each case runs the pausing parser to its end through one
 * helper.
 */
import {expect, test} from "vitest";
import {runToCompletion} from "../time-slicing.ts";
import {readManifestText} from "./manifest-text.ts";

const read = (text: string | Uint8Array) => runToCompletion(readManifestText(Buffer.from(text)));

const NOT_JSON = "The transfer manifest is not valid JSON.";
const REPEATED = "Duplicate manifest keys are not accepted.";
const TOO_DEEP = "Manifest nesting exceeds the supported depth.";

test("parses the same values as JSON.parse", () => {
  for (const text of [
    "{}",
    " [ ] ",
    "0",
    '"é😀\\u00e9\\ud83d\\n\\/\\""',
    '{"a": [1, -2.5e+3, 1e999, true, false, null, {}, [[]]], "": {"b\\u0041": "]}\\\\"}}\n',
    '[{"a":1},{"a":1}]\t\r\n',
    '{"__proto__": {"toString": 1}, "constructor": 2}',
  ]) {
    const value = read(text);
    expect(value).toEqual(JSON.parse(text));
    // Comparing the serialised text as well catches a difference in key order, which `toEqual`
    // ignores. The direct comparison is still needed, because 1e999 becomes Infinity and is
    // serialised as null.
    expect(JSON.stringify(value)).toBe(JSON.stringify(JSON.parse(text)));
  }
});

test("rejects invalid JSON, duplicate keys and excessive nesting", () => {
  // Some rows break two rules to fix which error wins: 65 opening and 64 closing brackets are both
  // too deep and incomplete, and must be reported as invalid JSON. The row with 12 keys is one
  // above the parser's limit of 11.
  const cases: [text: string | Uint8Array, message: string][] = [
    ...[
      "",
      " ",
      "{",
      "[1,]",
      "[1 2]",
      "[,1]",
      '{"a"}',
      '{"a":}',
      '{"a":1,}',
      "{a:1}",
      "{1:1}",
      "[1]]",
      "[}",
      "1 2",
    ].map((text): [string, string] => [text, NOT_JSON]),
    ...[
      "01",
      "+1",
      "1.",
      ".5",
      "1e",
      "--1",
      "NaN",
      "tru",
      "truee",
      "'a'",
      '"a',
      '"\t"',
      '"\\x"',
      '"\\u12"',
      "\uFEFF{}",
    ].map((text): [string, string] => [text, NOT_JSON]),
    [Uint8Array.of(0x22, 0xff, 0x22), "Invalid UTF-8 is not supported."],
    ['{"a":1,"b":{"a":1},"a":2}', REPEATED],
    ['{"name":1,"n\\u0061me":1}', REPEATED],
    ['{"__proto__":1,"__proto__":2}', REPEATED],
    [`{${Array.from({length: 12}, (_, index) => `"${index}":0`)}}`, "Unexpected or missing manifest fields."],
    // Syntax errors take precedence over other errors.
    ['{"a":1,"a":2', NOT_JSON],
    [`${"[".repeat(65)}${"]".repeat(65)}`, TOO_DEEP],
    [`${'{"a":'.repeat(65)}1${"}".repeat(65)}`, TOO_DEEP],
    [`${"[".repeat(65)}${"]".repeat(64)}`, NOT_JSON],
    ["[".repeat(10_000), NOT_JSON],
  ];
  // The shortened text labels a failing case, so that the very long inputs do not flood the
  // output.
  for (const [text, message] of cases) expect(() => read(text), String(text).slice(0, 80)).toThrow(message);
  // Exactly 64 levels must pass, one fewer than the rejected rows.
  expect(() => read(`${"[".repeat(64)}1${"]".repeat(64)}`)).not.toThrow();
});
