/*
 * Runs the index parser on binary indexes built in memory and compares the parsed result, or the
 * exact error code and message. Most failure cases sit in tables whose rows break one rule, so a
 * row also shows which check fires first. Damaged files are given a fresh checksum wherever the
 * checksum is not the subject, since the parser would otherwise stop there and never reach the
 * intended check.
 */
import {expect, test} from "vitest";
import {parseGitIndex} from "./git-index-parser.ts";
import {indexFile, type TestIndexEntry, withChecksum} from "./testing/archives.ts";

/**
 * Forty hex digits, the width of a SHA-1 id. A second value lets the tests see which id ended up
 * where.
 */
const OID = "1".repeat(40);
const OTHER = "2".repeat(40);
/**
 * Strings are encoded as UTF-8, so raw ids have to be passed as buffers.
 */
const bytes = (...parts: (string | Buffer)[]) => Buffer.concat(parts.map(part => Buffer.from(part)));
/**
 * The index stores ids as raw bytes: 40 hex digits become 20 bytes.
 */
const id = (oid = OID) => Buffer.from(oid, "hex");

test("parses every entry with its flags", () => {
  // Sixteen folders of 251 bytes give 4016 bytes, so 79 or 80 more letters reach 4095 and 4096.
  // The flags hold at most 4095 as a length, which makes these the last exact value and the first
  // capped one. Long paths are split into folders to keep each component short.
  const long = `${"d".repeat(250)}/`.repeat(16);
  // Flags 0x8001 combine the assume-unchanged bit with a path length of 1, and extended flags
  // 0x4000 mark skip-worktree, which needs version 3. Path c appears at stages 1 to 3. The two
  // extensions are optional ones the parser steps over.
  const parsed = parseGitIndex(
    indexFile(
      [
        {path: "a", mode: "100755", flags: 0x8001},
        {path: "b", extendedFlags: 0x4000},
        ...[1, 2, 3].map(stage => ({path: "c", stage, oid: OTHER})),
        {path: `${long}${"e".repeat(4095 - long.length)}`},
        {path: `${long}${"e".repeat(4096 - long.length)}`},
        {path: "e", mode: "120000"},
      ],
      [
        ["UNTR", "any"],
        ["EOIE", ""],
      ],
      {version: 3},
    ),
  );
  expect(parsed.version).toBe(3);
  // The second list gives the stage for the same position: the 1, 2, 3 in the middle belong to the
  // three entries for c.
  expect(parsed.entries.map(({path, stage}) => [path.length, stage])).toEqual(
    [1, 1, 1, 1, 1, 4095, 4096, 1].map((length, index) => [length, [0, 0, 1, 2, 3, 0, 0, 0][index]]),
  );
  const plain = {mode: "100644", oid: OID, stage: 0, assumeUnchanged: false, skipWorktree: false};
  expect(parsed.entries[0]).toEqual({...plain, path: "a", mode: "100755", assumeUnchanged: true});
  expect(parsed.entries[1]).toEqual({...plain, path: "b", skipWorktree: true});
  expect(Object.isFrozen(parsed.entries) && Object.isFrozen(parsed.entries[0])).toBe(true);
  // With no entries and no extensions every list is still present and empty, so callers need no
  // undefined checks.
  expect(parseGitIndex(indexFile([]))).toEqual({
    version: 2,
    entries: [],
    resolveUndoEntries: [],
    cacheTreeEntries: [],
    cacheTreeOids: [],
  });
  // A SHA-256 id takes 32 bytes, or 64 hex digits, which moves the flags and the path of each
  // entry.
  const wide = indexFile([{path: "a"}], [], {format: "sha256"});
  expect(parseGitIndex(wide, "sha256").entries[0]?.oid).toHaveLength(64);
});

test("allows case collisions between conflict stages but not within one", () => {
  const collision = expect.objectContaining({code: "PATH_COLLISION"});
  // Upper case sorts before lower case in bytes, so this list passes the order check and is
  // refused by the path registry.
  expect(() => parseGitIndex(indexFile([{path: "README"}, {path: "readme"}]))).toThrow(collision);
  expect(() => parseGitIndex(indexFile([{path: "a"}, {path: "a/b"}]))).toThrow(collision);
  // The paths differ, so the falling stage numbers do not matter for the order. Each stage has its
  // own registry, so A and a never meet.
  const stages = [
    {path: "A", stage: 2},
    {path: "a", stage: 1},
  ];
  expect(parseGitIndex(indexFile(stages)).entries).toHaveLength(2);
});

test("rejects a malformed or unsupported index", () => {
  const sorted = "Source index entries are duplicated, unsorted, or mix resolved and unmerged stages.";
  // Rows without a version use the builder's default of 2, which is why extended flags of 0 are
  // already an error there. Flags of 1 for the path ab record a length of 1 where 2 bytes are
  // found. The last four rows share one message: wrong order, a plain duplicate, stage 0 mixed
  // with stage 2, and stages that fall.
  const entries: [entries: TestIndexEntry[], code: string, message: string, version?: number][] = [
    [[{path: "a", mode: "160000"}], "UNSUPPORTED_SUBMODULE", "The source index contains a Git submodule."],
    [[{path: "a", mode: "40000"}], "UNSUPPORTED_INDEX", "The source index has an unsupported file mode."],
    [[{path: "a", extendedFlags: 0}], "INVALID_INDEX", "Invalid extended index flags."],
    [
      [{path: "a", extendedFlags: 0x2000}],
      "UNSUPPORTED_INDEX",
      "Intent-to-add index entries are not yet supported.",
      3,
    ],
    [[{path: "a", extendedFlags: 0x8000}], "UNSUPPORTED_INDEX", "Unknown extended source index flags.", 3],
    [[{path: "a", oid: "0".repeat(40)}], "INVALID_INDEX", "Invalid Git object identity."],
    [[{path: Uint8Array.of(0xff)}], "INVALID_INDEX", "Invalid UTF-8 is not supported."],
    [[{path: ".git/config"}], "INVALID_PATH", "A source path cannot be represented safely in the sandbox."],
    [[{path: ""}], "INVALID_PATH", "A source path is not a safe relative UTF-8 path."],
    [[{path: "ab", flags: 1}], "INVALID_INDEX", "Source index path length is inconsistent."],
    [[{path: "b"}, {path: "a"}], "INVALID_INDEX", sorted],
    [[{path: "a"}, {path: "a"}], "INVALID_INDEX", sorted],
    [[{path: "a"}, {path: "a", stage: 2}], "INVALID_INDEX", sorted],
    [
      [
        {path: "a", stage: 2},
        {path: "a", stage: 1},
      ],
      "INVALID_INDEX",
      sorted,
    ],
  ];
  // The message doubles as the assertion's label, so a failure names its row.
  for (const [list, code, message, version] of entries)
    expect(() => parseGitIndex(indexFile(list, [], {version})), message).toThrow(
      expect.objectContaining({code, message}),
    );

  // Drops the 20-byte checksum. What is left is 84 bytes: a 12-byte header and a 72-byte entry,
  // made of 62 fixed bytes, 3 path bytes and 7 NULs.
  const content = indexFile([{path: "abc"}]).subarray(0, -20);
  // Works on a copy, as the same content feeds several rows, and signs the result again so the
  // changed byte is what gets refused.
  const changed = (offset: number, byte: number, file = content) => {
    const copy = Buffer.from(file);
    copy[offset] = byte;
    return withChecksum(copy);
  };
  // Setting byte 11 declares two entries. For the short file 72 / 62 is below 2, so the count
  // check refuses it. The 99-letter path makes a 168-byte entry, 168 / 62 is above 2, and the
  // missing second entry is found only on reading. Cutting 8 bytes removes every NUL and the last
  // letter, while cutting 1 leaves the padding short.
  const files: [file: Buffer, code: string, message: string][] = [
    [Buffer.from("DIRC"), "INVALID_INDEX", "Invalid source index header."],
    [changed(0, 0x44 + 1), "INVALID_INDEX", "Invalid source index header."],
    [
      Buffer.concat([indexFile([], [], {version: 4}).subarray(0, -20), Buffer.alloc(20)]),
      "UNSUPPORTED_INDEX",
      "Only complete Git index versions 2 and 3 are supported; no index state was omitted.",
    ],
    [Buffer.concat([content, Buffer.alloc(20)]), "INVALID_INDEX", "Source index checksum does not match."],
    [changed(8, 1), "INVALID_INDEX", "Source index entry count exceeds its bytes."],
    [changed(11, 2), "INVALID_INDEX", "Source index entry count exceeds its bytes."],
    [
      changed(11, 2, indexFile([{path: "a".repeat(99)}]).subarray(0, -20)),
      "INVALID_INDEX",
      "Truncated source index.",
    ],
    [changed(content.length - 1, 1), "INVALID_INDEX", "Invalid source index padding."],
    [withChecksum(content.subarray(0, -8)), "INVALID_INDEX", "Unterminated source index path."],
    [withChecksum(content.subarray(0, -1)), "INVALID_INDEX", "Invalid source index padding."],
    [
      withChecksum(Buffer.concat([content, Buffer.from("TREE")])),
      "INVALID_INDEX",
      "Truncated source index extension.",
    ],
  ];
  for (const [file, code, message] of files)
    expect(() => parseGitIndex(file), message).toThrow(expect.objectContaining({code, message}));
});

test("parses the cache-tree and resolve-undo extensions", () => {
  // A record is a name, NUL, entry count, space, subtree count and newline, followed by an id
  // unless the entry count is -1. The root declares two subtrees, a and c; b is the one subtree of
  // a. Having no id, b is missing from the result.
  const tree = bytes("\x002 2\n", id(), "a\x001 1\n", id(OTHER), "b\x00-1 0\n", "c\x001 0\n", id());
  // Three octal modes follow each path, one per conflict stage, and an id follows for each mode
  // other than 0. So x/y yields stages 1 and 3, and z only stage 2.
  const undo = bytes("x/y\x00100644\x000\x00120000\x00", id(), id(OTHER), "z\x000\x00100755\x000\x00", id());
  const parsed = parseGitIndex(
    indexFile(
      [{path: "a"}],
      [
        ["TREE", tree],
        ["REUC", undo],
      ],
    ),
  );
  expect(parsed.cacheTreeEntries).toEqual([
    {path: "", oid: OID},
    {path: "a", oid: OTHER},
    {path: "c", oid: OID},
  ]);
  // The root and c share an id, which is listed once.
  expect(parsed.cacheTreeOids).toEqual([OID, OTHER]);
  expect(parsed.resolveUndoEntries).toEqual([
    {path: "x/y", mode: "100644", oid: OID, stage: 1},
    {path: "x/y", mode: "120000", oid: OTHER, stage: 3},
    {path: "z", mode: "100755", oid: OID, stage: 2},
  ]);
  // A root without an id does not hide a child that still has one.
  const stale = parseGitIndex(indexFile([], [["TREE", bytes("\x00-1 1\n", "a\x001 0\n", id())]]));
  expect(stale.cacheTreeEntries).toEqual([{path: "a", oid: OID}]);
});

test("rejects a malformed extension", () => {
  // Builds a root with two valid subtrees, so only the relation between the two names can be at
  // fault.
  const pair = (first: string, second: string) =>
    bytes("\x001 2\n", id(), `${first}\x001 0\n`, id(), `${second}\x001 0\n`, id());
  // The first two signatures start with a lower-case letter, which marks an extension the reader
  // must understand. Each escape takes exactly two hex digits, so the count after the NUL in the
  // leading-zero row is 01. In the REUC rows, 0 stands for an absent stage, and a record with
  // three of them preserves nothing.
  const cases: [signature: string, data: string | Buffer, code: string, message: string][] = [
    [
      "link",
      id(),
      "UNSUPPORTED_INDEX",
      "Split, sparse, or unknown required index extensions are not supported.",
    ],
    [
      "sdir",
      "",
      "UNSUPPORTED_INDEX",
      "Split, sparse, or unknown required index extensions are not supported.",
    ],
    ["TREE", "", "INVALID_INDEX", "Truncated cache-tree directory name."],
    ["TREE", "a\x001 0\n", "INVALID_INDEX", "The root cache-tree directory must be empty."],
    ["TREE", "\x001 0", "INVALID_INDEX", "Truncated cache-tree counts."],
    ["TREE", "\x0001 0\n", "INVALID_INDEX", "Invalid cache-tree counts."],
    ["TREE", "\x00-2 0\n", "INVALID_INDEX", "Invalid cache-tree counts."],
    ["TREE", "\x00400001 0\n", "LIMIT_EXCEEDED", "Cache-tree counts exceed the explicit transfer limits."],
    ["TREE", "\x001 100001\n", "LIMIT_EXCEEDED", "Cache-tree counts exceed the explicit transfer limits."],
    ["TREE", bytes("\x001 0\n", id().subarray(1)), "INVALID_INDEX", "Truncated cache-tree object identity."],
    ["TREE", bytes("\x001 0\n", id("0".repeat(40))), "INVALID_INDEX", "Invalid Git object identity."],
    [
      "TREE",
      bytes("\x001 0\n", id(), "a"),
      "INVALID_INDEX",
      "Cache-tree framing has undeclared trailing records.",
    ],
    ["TREE", pair("a", "A"), "INVALID_INDEX", "Cache-tree directories are duplicated or invalid."],
    ["TREE", pair("a", "b/c"), "INVALID_INDEX", "Cache-tree directories are duplicated or invalid."],
    ["TREE", pair("a", ".."), "INVALID_PATH", "A source path cannot be represented safely in the sandbox."],
    ["REUC", "a", "INVALID_INDEX", "Truncated resolve-undo index data."],
    ["REUC", "a\x00100644\x000\x000", "INVALID_INDEX", "Truncated resolve-undo index data."],
    [
      "REUC",
      "a\x000\x000\x000\x00",
      "INVALID_INDEX",
      "Resolve-undo records must preserve at least one stage.",
    ],
    [
      "REUC",
      "a\x000\x00160000\x000\x00",
      "UNSUPPORTED_SUBMODULE",
      "Resolve-undo index data contains a Git submodule.",
    ],
    ["REUC", "a\x0040000\x000\x000\x00", "INVALID_INDEX", "Resolve-undo index data has an unsupported mode."],
    ["REUC", "a\x00100644\x000\x000\x00", "INVALID_INDEX", "Truncated resolve-undo Git object identity."],
    [
      "REUC",
      bytes("a\x00100644\x000\x000\x00", id(), "A\x00100644\x000\x000\x00", id()),
      "INVALID_INDEX",
      "Resolve-undo paths are duplicated or collide.",
    ],
    [
      "REUC",
      bytes("a\x00100644\x000\x000\x00", id(), "a/b\x00100644\x000\x000\x00", id()),
      "PATH_COLLISION",
      "Source paths collide by case, normalization, or file/directory identity.",
    ],
  ];
  // Escaping the data makes its control bytes readable in the label of a failing row.
  for (const [signature, data, code, message] of cases)
    expect(
      () => parseGitIndex(indexFile([], [[signature, data]])),
      JSON.stringify(data.toString("latin1")),
    ).toThrow(expect.objectContaining({code, message}));
  // UNTR is accepted once in the first test, so the refusal here comes from the repetition.
  const twice: [string, string] = ["UNTR", ""];
  expect(() => parseGitIndex(indexFile([], [twice, twice]))).toThrow("Invalid source index extension.");
});

test("limits cache-tree records", () => {
  // Every record has an entry count of -1 and therefore no id, which keeps the data small and the
  // expected result empty.
  const records = (count: number) =>
    Buffer.from(
      `\x00-1 ${count}\n${Array.from({length: count}, (_, index) => `n${index}\x00-1 0\n`).join("")}`,
    );
  // The root and its 100,000 children pass, although that is 100,001 records.
  expect(parseGitIndex(indexFile([], [["TREE", records(100_000)]])).cacheTreeEntries).toEqual([]);
  // Puts one more level under the root by cutting the root line off the generated records. No
  // single subtree count exceeds 100,000, so the refusal has to come from the running total of
  // 100,002 records.
  const nested = bytes(
    "\x00-1 1\n",
    "top\x00-1 100000\n",
    records(100_000).subarray("\x00-1 100000\n".length),
  );
  expect(() => parseGitIndex(indexFile([], [["TREE", nested]]))).toThrow(
    "Cache-tree records exceed the explicit transfer limit.",
  );
});
