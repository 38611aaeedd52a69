/*
 * Pins down the canonical JSON text, the snapshot digest, the lowering of limits and the check of
 * object ids. The exact texts and the fixed digest matter because a change in serialisation would
 * alter the digest of an unchanged manifest.
 */
import {expect, test} from "vitest";
import {canonical, computeSnapshotSha256, DEFAULT_LIMITS, lowerLimits, validOid} from "./manifest-values.ts";

/**
 * Joining the chunks makes the tests independent of where the serialiser splits its output.
 */
const textOf = (value: unknown) => [...canonical(value)].join("");

/**
 * `nested(2)` gives [[1]], so the number sits at a depth equal to the argument.
 */
const nested = (depth: number): unknown => (depth === 0 ? 1 : [nested(depth - 1)]);

test("serialises a value to one canonical form regardless of its source formatting", () => {
  const cases: [value: unknown, text: string][] = [
    [{b: [1, {}, []], a: {z: null, y: false}}, '{"a":{"y":false,"z":null},"b":[1,{},[]]}'],
    // Keys sort by code units: an emoji's surrogates precede a full-width letter.
    [{"\uFF21": 1, "😀": 2, a: 3, B: 4}, '{"B":4,"a":3,"😀":2,"\uFF21":1}'],
    [
      '"\\\b\t\n\f\r\0\x1f/\x7f\u2028é😀\uD800',
      '"\\"\\\\\\b\\t\\n\\f\\r\\u0000\\u001f/\x7f\u2028é😀\\ud800"',
    ],
    [[-0, 5.0, 1e20, 1e21, 0.000001, 1e-7, -1.5], "[0,5,100000000000000000000,1e+21,0.000001,1e-7,-1.5]"],
    [JSON.parse('{"__proto__":{"a":1},"length":2}'), '{"__proto__":{"a":1},"length":2}'],
  ];
  for (const [value, text] of cases) expect(textOf(value)).toBe(text);
  expect(textOf(nested(64))).toBe(`${"[".repeat(64)}1${"]".repeat(64)}`);
  expect(() => textOf(nested(65))).toThrow("Manifest nesting exceeds the supported depth.");
  // 1e999 is valid JSON text but parses to Infinity, which has no JSON form.
  for (const value of [undefined, JSON.parse("[1e999]"), {a: Number.NaN}, [{a: undefined}]])
    expect(() => textOf(value)).toThrow("Manifest values must be finite JSON data.");
});

test("the snapshot digest covers everything except its own top-level field", () => {
  const manifest = {list: [1, {b: null, a: "é"}], format: "x"};
  const digest = "57d5ccd707c71bc93e9f076df34edadc9e803b3462ab9c409f935128172b0102";
  expect(computeSnapshotSha256(manifest)).toBe(digest);
  // The added field comes first here, which also shows that its position has no effect.
  expect(computeSnapshotSha256({source: {snapshotSha256: "any"}, ...manifest})).toBe(digest);
  // Reordering keys leaves the digest alone, so the swapped list elements cause this difference.
  expect(computeSnapshotSha256({...manifest, list: [{a: "é", b: null}, 1]})).not.toBe(digest);
  // A nested field called `source` is still hashed, as only the top-level one is left out.
  expect(computeSnapshotSha256({...manifest, list: [1, {b: null, a: "é", source: 1}]})).not.toBe(digest);
  for (const value of [null, [], "{}", undefined])
    expect(() => computeSnapshotSha256(value)).toThrow("A manifest object is required.");
});

test("limits can be lowered, never raised", () => {
  expect(lowerLimits({maxFiles: 5}, 1)).toEqual({...DEFAULT_LIMITS, maxFiles: 5});
  expect(lowerLimits({maxFiles: 0}, 0)?.maxFiles).toBe(0);
  // With a minimum of 1, these are too low, fractional, above the default, explicitly undefined
  // and unknown.
  for (const limits of [
    {maxFiles: 0},
    {maxFiles: 1.5},
    {maxFiles: 100_001},
    {maxFiles: undefined},
    {other: 1},
  ])
    expect(lowerLimits(limits, 1)).toBeUndefined();
  expect(Object.isFrozen(DEFAULT_LIMITS)).toBe(true);
});

test("object ids are non-zero lower-case hex of the format's width", () => {
  expect(validOid("0a".repeat(20), "sha1")).toBe(true);
  expect(validOid("0a".repeat(32), "sha256")).toBe(true);
  // The first id has the SHA-256 width and fails only because SHA-1 is asked for.
  for (const oid of [
    "0a".repeat(32),
    "0A".repeat(20),
    "0".repeat(40),
    "0g".repeat(20),
    `${"0a".repeat(20)}\n`,
    null,
  ])
    expect(validOid(oid, "sha1")).toBe(false);
});
