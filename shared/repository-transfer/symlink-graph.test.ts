/*
 * Checks symlink targets in two stages: each target alone, from its text and the depth of its
 * symlink, then a whole set of links resolved through one another. The sets are plain records from
 * path to target. Their key order matters, because the resolver goes through links in that order
 * and reuses results memoised for earlier ones.
 */
import {expect, test} from "vitest";
import {runToCompletion} from "../time-slicing.ts";
import {linkText, readLinkTarget, validateLinkGraph} from "./symlink-graph.ts";

const textAt = (name: string, target: string | Buffer) =>
  linkText(readLinkTarget(Buffer.from(target)), name.split("/").length - 1);

const ESCAPES = "A symlink escapes the project root.";
const NOT_INTERNAL = "Symlinks must have internal relative targets.";
const UNSAFE_PART = "A source path cannot be represented safely in the sandbox.";

test("requires a symlink target to be a safe path inside the project", () => {
  for (const [name, target] of [
    ["docs/up", ".."],
    ["a/b/c", "../..//./x/../a"],
    ["a", "missing"],
    ["a", "x".repeat(255)],
  ] as const)
    expect(textAt(name, target)).toBe(target);
  // An escape is reported ahead of a bad segment, but parsing stops at that segment. `../../.git`
  // has already climbed 2 from depth 1, while the climbs after `.git` in the longer target are not
  // counted.
  const refused: [name: string, target: string | Buffer, message: string, code?: string][] = [
    ["up", "..", ESCAPES],
    ["a/b", "../x/../..", ESCAPES],
    ["a/b", "../../.git", ESCAPES],
    ["a", "x/.git/hooks/../../../..", UNSAFE_PART, "INVALID_PATH"],
    ["a", "aux", UNSAFE_PART, "INVALID_PATH"],
    ["a", "b.", UNSAFE_PART, "INVALID_PATH"],
    ...["", "/a", "C:a", "a\\b", "a\nb", "a\x7f"].map((target): [string, string, string] => [
      "a",
      target,
      NOT_INTERNAL,
    ]),
    ["a", Buffer.of(0xff), "Invalid UTF-8 is not supported."],
    ["a", "./".repeat(2049), "A symlink target exceeds the supported path size."],
  ];
  for (const [name, target, message, code = "UNSAFE_SYMLINK"] of refused)
    expect(() => textAt(name, target), `${name} ${target}`).toThrow(expect.objectContaining({code, message}));
});

test("resolves chains of symlinks as a file system would", () => {
  const check = (links: Record<string, string>) => () =>
    runToCompletion(validateLinkGraph(new Map(Object.entries(links))));
  // The last target does not exist, which ends the chain. Following `l0` itself is free, so
  // `chain(41)` costs 40 expansions, exactly the limit, and `chain(42)` costs 41.
  const chain = (length: number) =>
    Object.fromEntries(Array.from({length}, (_, index) => [`l${index}`, `l${index + 1}`]));
  const safe: Record<string, string>[] = [
    {},
    {"x/up": ".."},
    {y: "x/up"},
    {"x/up": "..", y: "x/up"},
    {a: "b/c/..", "b/c": "../d"},
    // A symlink that resolves through forty others.
    chain(41),
    {...chain(41), again: "l1", "d/more": "../l1"},
    // Passes through the same symlink twice.
    {a: "d", b: "a/../a/../a"},
  ];
  for (const links of safe) expect(check(links), JSON.stringify(links)).not.toThrow();
  // Each target here would pass if judged alone. In the first set `x/up` resolves to the root, so
  // the `..` after it leaves the project.
  const escaping: Record<string, string>[] = [
    {"x/up": "..", y: "x/up/.."},
    {"X/Up": "..", y: "x/uP/.."},
    {"a/b/c": "../..", d: "a/b/c/../x"},
    {"a/l": "../b/m", "b/m": "..", c: "a/l/x/../.."},
  ];
  for (const links of escaping)
    expect(check(links), JSON.stringify(links)).toThrow("A symlink chain escapes the project root.");
  // A memoised link is charged its full cost at each use: `l0` costs 30 expansions, so passing
  // through it twice costs 60.
  const endless: Record<string, string>[] = [
    {a: "b", b: "a"},
    {a: "a"},
    {"d/a": "../d/a/x"},
    chain(42),
    {...chain(30), a: `${"l0/../".repeat(2)}x`},
  ];
  for (const links of endless)
    expect(check(links), JSON.stringify(links)).toThrow(
      "Cyclic or excessively deep symlink chains are unsupported.",
    );
});
