import {expect, test} from "vitest";
import {testMessage} from "#src/testing/records.ts";
import {
  openFenceLine,
  sectionsForEntry,
  splitResponseSections,
  stripAcpStatusLines,
} from "./response-sections.ts";

test.each([
  [[3], ["abc", "def"]],
  [
    [3, 6],
    ["abc", "def"],
  ],
  [[0, 5], ["abcdef"]],
  [[5, 5], ["abcdef"]],
  [[3, 7], ["abcdef"]],
  [[1.5], ["abcdef"]],
])("content breaks %j give the sections %j", (contentBreaks, texts) => {
  expect(
    splitResponseSections(testMessage({content: "abcdef", contentBreaks})).map(({text}) => text),
  ).toEqual(texts);
});

test("a continuation reopens the code block that the split interrupted", () => {
  const message = testMessage({content: "```js\na\nb\n```\nend", contentBreaks: [2, 14]});
  expect(sectionsForEntry(message, {start: 8, end: 17})).toEqual([
    {start: 8, text: "```js\nb\n```\n"},
    {start: 14, text: "end"},
  ]);
});

test.each([
  ["```js\na\n```  ", undefined],
  ["````md\n```\n~~~~", "````md"],
  ["  ~~~\n~~~ not closing", "  ~~~"],
  ["    ```", undefined],
])("the open fence of %j is %j", (text, line) => {
  expect(openFenceLine(text)).toBe(line);
});

test.each([
  ["a\n\n 📦 [ACP] starting\n\nb", false, "a\n\nb"],
  ["a\n📊 [ACP] acp_status result: {\nx\n} [/acp-status] rest\nb", false, "a\nb"],
  ["a\n📊 [ACP] acp_status result:\nnever\nclosed", false, "a\n"],
  ["a\n🔍 [AC", true, "a\n"],
  ["a\n🔍 [AC", false, "a\n🔍 [AC"],
  ["the [ACP] protocol\n\n\n❌ failed", true, "the [ACP] protocol\n\n\n❌ failed"],
])("status lines in %j (streaming: %s)", (text, streaming, shown) => {
  expect(stripAcpStatusLines(text, streaming)).toBe(shown);
});
