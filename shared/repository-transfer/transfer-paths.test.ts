/*
 * Pins down which paths and ref names a transfer accepts, which spellings count as the same name,
 * and how a registry of paths detects collisions and missing folders. Many accepted samples are
 * near misses of refused ones, so a rule that becomes too broad fails here as well as one that
 * becomes too narrow. Each registry test starts with an empty registry and depends on the order in
 * which paths are added.
 */
import {expect, test} from "vitest";
import {fold, type PathKind, pathRegistry, validateTransferPath, validRef} from "./transfer-paths.ts";

const UNSAFE_PATH = "A source path is not a safe relative UTF-8 path.";
const UNSAFE_PART = "A source path cannot be represented safely in the sandbox.";

test("accepts only portable paths outside Git metadata", () => {
  // 2047 two-character segments and `bc` make 4096 characters, the longest path accepted. The
  // refused list adds one more.
  const long = `${"a/".repeat(2047)}bc`;
  for (const path of [
    "a/b",
    " a",
    ".github/.gitignore",
    "con1/com0/auxiliary",
    "git~/git~x",
    'a*?"<>|\x80',
    `${"é".repeat(127)}a`,
    long,
  ])
    expect(validateTransferPath(path)).toBe(path);
  // The message shows which check refused the path: the first group fails as a whole, the others
  // because of a segment. The 255-byte limit on a segment counts UTF-8 bytes, so 128 two-byte
  // letters are too long while 127 and an `a` fit.
  const refused: [path: unknown, message: string][] = [
    ...["", undefined, 5, "a:b", "a\\b", "a\tb", "a\x7f", "a\uD800", `${long}d`].map(
      (path): [unknown, string] => [path, UNSAFE_PATH],
    ),
    ...["/a", "a/", "a//b", "./a", "a/../b", "a.", "a ", "é".repeat(128)].map((path): [unknown, string] => [
      path,
      UNSAFE_PART,
    ]),
    ...["AUX", "nul.txt", "x/Com3.tar.gz", "lpt1", ".Git", "sub/.GIT/x", ".g\u0131t", "GIT~1", "git~12"].map(
      (path): [unknown, string] => [path, UNSAFE_PART],
    ),
    ...["a\u200bb", "\u202ea", "\u2066", "\ufeffa"].map((path): [unknown, string] => [path, UNSAFE_PART]),
  ];
  for (const [path, message] of refused)
    expect(() => validateTransferPath(path), String(path).slice(0, 50)).toThrow(
      expect.objectContaining({code: "INVALID_PATH", message}),
    );
});

test("folds names that some file system treats as equal", () => {
  // Covers case, a letter that expands to two, composed and decomposed accents, and the two
  // lowercase forms of sigma.
  for (const names of [
    ["Straße", "STRASSE", "strasse"],
    ["\u00e9", "e\u0301", "É"],
    ["ΟΔΟΣ", "οδοσ", "οδος"],
  ])
    expect(new Set(names.map(fold)).size).toBe(1);
  // Folding must not strip accents, or distinct names would collide.
  expect(fold("a")).not.toBe(fold("á"));
});

test("rejects colliding paths at any depth", () => {
  // A folder may be implied by a deeper path first and added explicitly later, but adding it
  // explicitly twice is a collision. An implied folder also fixes its spelling, so `Docs/a` and
  // `docs/b` collide. Names are compared by whole segments: `a/b/c` and `a/bb` share letters but
  // not a folder.
  const cases: [paths: [path: string, kind: PathKind][], isRefused: boolean][] = [
    [
      [
        ["README", "file"],
        ["readme", "file"],
      ],
      true,
    ],
    [
      [
        ["a", "file"],
        ["a", "file"],
      ],
      true,
    ],
    [
      [
        ["a", "file"],
        ["a/b", "file"],
      ],
      true,
    ],
    [
      [
        ["a/b", "file"],
        ["a", "file"],
      ],
      true,
    ],
    [
      [
        ["a/b/c", "file"],
        ["a/b", "file"],
      ],
      true,
    ],
    [
      [
        ["a/b/c/d", "file"],
        ["a/B/c/e", "file"],
      ],
      true,
    ],
    [
      [
        ["Docs/a", "file"],
        ["docs/b", "file"],
      ],
      true,
    ],
    [
      [
        ["a/b/c", "directory"],
        ["A", "directory"],
      ],
      true,
    ],
    [
      [
        ["a", "directory"],
        ["a", "directory"],
      ],
      true,
    ],
    [
      [
        ["a", "directory"],
        ["a/b", "file"],
        ["a/c", "file"],
      ],
      false,
    ],
    [
      [
        ["a/b/c/d", "file"],
        ["a/b", "directory"],
        ["a/b/c", "directory"],
        ["a", "directory"],
      ],
      false,
    ],
    [
      [
        ["a/b/c", "file"],
        ["a/bb", "file"],
        ["a/b/d", "file"],
        ["b", "file"],
      ],
      false,
    ],
  ];
  for (const [paths, isRefused] of cases) {
    const registry = pathRegistry();
    // All paths are added in one call, so a case passes whichever addition is refused.
    const add = () => {
      for (const [path, kind] of paths) registry.add(path, kind);
    };
    if (isRefused)
      expect(add, JSON.stringify(paths)).toThrow(expect.objectContaining({code: "PATH_COLLISION"}));
    else expect(add, JSON.stringify(paths)).not.toThrow();
  }
});

test("tracks whether all parent folders of a path were added", () => {
  const registry = pathRegistry();
  // Adding `a/b/c` does not count as adding `a/b`, so everything below `a/b` stays incomplete. The
  // same goes for `d/e`, which is only implied by a file.
  for (const path of ["a", "a/b/c", "d"]) registry.add(path, "directory");
  for (const path of ["a/b/c/file", "a/file", "d/e/file", "top"]) registry.add(path, "file");
  const complete = (path: string) => registry.hasFoldersOf(path);
  expect(["a", "a/file", "a/b/c", "a/b/c/file", "d/e/file", "top"].map(complete)).toEqual([
    true,
    true,
    false,
    false,
    false,
    true,
  ]);
  // Filling the gap later completes paths that were added before it. `d/e` is still missing.
  registry.add("a/b", "directory");
  expect(["a/b/c", "a/b/c/file", "d/e/file"].map(complete)).toEqual([true, true, false]);
});

test("uses memory proportional to the input for deep paths", () => {
  const before = process.memoryUsage().heapUsed;
  const registry = pathRegistry();
  // The first segments differ, so the paths share no folders. Each has 1301 segments, about 1.3
  // million in all, and storing an object or a full prefix string for each segment would cost far
  // more than the text itself.
  for (let index = 0; index < 1000; index++) registry.add(`p${index}${"/ab".repeat(1300)}`, "file");
  // The bound is generous because heap use can include garbage that has not been collected yet.
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(150_000_000);
});

test("requires a ref name to be valid for Git and a safe path", () => {
  for (const name of ["refs/heads/main", "refs/tags/v1.0", "refs/x@y", "refs/heads/feature/ü"])
    expect(validRef(name), name).toBe(true);
  // Some of these break Git's own rules, such as `..`, `@{` or a segment ending in `.lock`.
  // `refs/heads/aux` is a valid ref for Git but not a safe path. Values that are not strings give
  // false instead of throwing.
  for (const name of [
    ...[
      "HEAD",
      "refs/",
      "refs/heads/",
      "refs/heads/a..b",
      "refs/heads/a@{b",
      "refs/heads/a b",
      "refs/heads/a~1",
    ],
    ...[
      "refs/heads/main.lock",
      "refs/a.lock/b",
      "refs/heads/.hidden",
      "refs/heads/aux",
      "refs/heads/x.",
      "refs//a",
    ],
    ...[
      "refs/a^",
      "refs/a:b",
      "refs/a?",
      "refs/a*",
      "refs/a[",
      "refs/a\\b",
      "refs/a\x7f",
      "refs/a\n",
      null,
      1,
    ],
  ])
    expect(validRef(name), String(name)).toBe(false);
});
