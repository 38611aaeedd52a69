/*
 * Checks that a setup card survives export and import, that the preview marks only real
 * differences, and that each kind of bad card fails with its own message.
 */
import {expect, test} from "vitest";
import {DEFAULT_PERSONAL_CUSTOMIZATION as DEFAULTS} from "../people/personal/personal-customization.ts";
import {parseSetupCard, setupCardChanges, setupCardText} from "./setup-card.ts";

/**
 * `fields` is spread last, so it can replace the format and version as well as add members.
 */
const card = (preferences: object = {}, fields: object = {}) =>
  JSON.stringify({
    format: "lumora-workspace",
    version: 1,
    preferences: {...DEFAULTS, ...preferences},
    ...fields,
  });

test("round-trips, and compares colours case-insensitively", () => {
  const current = {...DEFAULTS, cursorColor: "#3559b7"};
  expect(parseSetupCard(setupCardText(current)).preferences).toEqual(current);
  // The colour differs from the current one only in case, so the wrapping of lines is the one
  // change expected.
  const rows = setupCardChanges(current, parseSetupCard(card({cursorColor: "#3559B7", lineWrap: true})));
  expect(rows.filter(row => row.changed)).toEqual([
    {key: "lineWrap", label: "Long lines", before: "Scroll horizontally", after: "Wrap", changed: true},
  ]);
});

// 4097 two-byte characters make 8194 bytes, just over the limit, though a count of characters
// would pass. JSON.stringify leaves out undefined members, so that preference is truly missing.
test.each([
  ["too many bytes", "é".repeat(4097), "smaller than 8 KB"],
  ["truncated JSON", card().slice(0, -1), "not a valid JSON setup card"],
  ["null", "null", "not a Lumora workspace card"],
  ["another format and version", card({}, {format: "other", version: 2}), "not a Lumora workspace card"],
  ["a version as text", card({}, {version: "1"}), "version is not supported"],
  ["an extra member", card({}, {comment: ""}), "unsupported or invalid settings"],
  ["an eighth preference", card({theme: "dark"}), "unsupported or invalid settings"],
  ["a missing preference", card({lineWrap: undefined}), "unsupported or invalid settings"],
  ["a size as text", card({cursorSize: "16"}), "unsupported or invalid settings"],
  ["a text size out of range", card({editorFontSize: 21}), "unsupported or invalid settings"],
  ["markup in the colour", card({cursorColor: '#400000"/>'}), "unsupported or invalid settings"],
])("rejects %s", (_, text, message) => {
  // A string given to toThrow needs to match only a part of the message.
  expect(() => parseSetupCard(text)).toThrow(message);
});
