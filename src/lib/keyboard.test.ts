import {expect, test} from "vitest";
import {isShortcut} from "./keyboard.ts";

test.each([
  {layout: "Latin, with Caps Lock", key: "S", code: "KeyS", isSave: true},
  {layout: "Dvorak", key: "s", code: "Semicolon", isSave: true},
  {layout: "Dvorak", key: "o", code: "KeyS", isSave: false},
  {layout: "Cyrillic", key: "ы", code: "KeyS", isSave: true},
  {layout: "Polish, with AltGr", key: "ś", code: "KeyS", altKey: true, isSave: false},
])("$layout: Ctrl and $key", ({key, code, altKey = false, isSave}) => {
  expect(isShortcut({key, code, altKey, ctrlKey: true, metaKey: false}, "s")).toBe(isSave);
});
