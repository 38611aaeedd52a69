import {expect, test} from "vitest";
import {createOutputDecoder} from "./helper-output.ts";

test("reassembles a line that is split inside a character", () => {
  const decoder = createOutputDecoder();
  const bytes = Buffer.from('{"type":"final","text":"é"}\n');
  const middle = bytes.indexOf("é") + 1;
  expect(decoder.write(bytes.subarray(0, middle))).toEqual([]);
  expect(decoder.write(bytes.subarray(middle))).toEqual([{type: "final", text: "é"}]);
  expect(decoder.end()).toEqual([]);
});

test("buffers nothing past the output limit", () => {
  const decoder = createOutputDecoder();
  const exceeded = [{type: "violation", message: "Dictation output exceeded its limit."}];
  expect(decoder.write(Buffer.alloc(3 * 1024 * 1024, " "))).toEqual(exceeded);
  expect(decoder.write(Buffer.from("unterminated"))).toEqual(exceeded);
  expect(decoder.end()).toEqual([]);
});
