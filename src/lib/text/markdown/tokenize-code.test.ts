import {expect, onTestFinished, test, vi} from "vitest";
import {tokenizeCode} from "./tokenize-code.ts";

test.each([
  ["JSON", '{"duck": 1}\n'],
  ["ts", "const a: number = 1;\r\n\r\n// 🦆\n"],
  ["js", "let a = 1"],
  ["jsx", "<a b={1} />"],
  ["tsx", "<a b={1} />"],
  ["bash", 'echo "hi"'],
  ["py", "def f(): pass"],
  ["css", "a { color: red }"],
  ["html", "<p>hi</p>"],
  ["yml", "a: 1"],
  ["sql", "select a from b"],
  ["diff", "- a\n+ b"],
])("colours %s without changing its text", async (language, code) => {
  const segments = (await tokenizeCode(code, language)) ?? [];
  expect(segments.map(({content}) => content).join("")).toBe(code);
  expect(new Set(segments.flatMap(({color}) => color ?? [])).size).toBeGreaterThan(1);
});

test("colours a line the same however long tokenizing takes", async () => {
  const code = "<h1>The pond</h1>";
  const expected = await tokenizeCode(code, "html");
  let now = 0;
  const clock = vi.spyOn(Date, "now").mockImplementation(() => (now += 60_000));
  onTestFinished(() => clock.mockRestore());
  expect(await tokenizeCode(code, "html")).toEqual(expected);
});

test("leaves unknown languages, very long code and a flood of tokens plain", async () => {
  expect(await tokenizeCode("x", "constructor")).toBeUndefined();
  expect(await tokenizeCode("1".repeat(16_001), "json")).toBeUndefined();
  expect(await tokenizeCode("1,".repeat(8_000), "json")).toBeUndefined();
});
