/*
 * Checks which object ids the parser extracts from raw tree, commit, tag and blob bodies, and with
 * which required type. Tree bodies are assembled byte by byte, while commits and tags are written
 * as header text. The rejection tables pair each broken body with the exact code and message
 * expected.
 */
import {expect, test} from "vitest";
import {parseGitObjectReferences} from "./git-object-references.ts";

const OID = "1".repeat(40);
const OTHER = "2".repeat(40);

type Entry = readonly [mode: string, name: string | Buffer, oid?: string];
/**
 * Writes mode, space, name, NUL and the raw id for each entry, in the given order and without any
 * checks, so that it can build broken trees too.
 */
const tree = (...entries: Entry[]) =>
  Buffer.concat(
    entries.flatMap(([mode, name, oid = OID]) => [
      Buffer.from(`${mode} `),
      Buffer.from(name),
      Buffer.from([0]),
      Buffer.from(oid, "hex"),
    ]),
  );

test("returns a tree's entries with their required types", () => {
  // Git sorts a folder as if its name ended in a slash. The dot in a.txt is 0x2e and the slash
  // 0x2f, so a.txt comes before the folder a.
  const body = tree(["100644", "a.txt"], ["40000", "a", OTHER], ["120000", "b"], ["100755", "é"]);
  const entry = {source: "tree-entry", type: "blob", oid: OID};
  const references = parseGitObjectReferences("tree", body);
  expect(references).toEqual([
    {...entry, name: "a.txt", mode: "100644"},
    {...entry, name: "a", mode: "40000", type: "tree", oid: OTHER},
    {...entry, name: "b", mode: "120000"},
    {...entry, name: "é", mode: "100755"},
  ]);
  expect(Object.isFrozen(references) && Object.isFrozen(references[0])).toBe(true);
  expect(parseGitObjectReferences("tree", Buffer.alloc(0))).toEqual([]);
  // A blob has no references whatever its content, even when it reads like a header.
  expect(parseGitObjectReferences("blob", Buffer.from("tree"))).toEqual([]);
  const wide = "3".repeat(64);
  expect(parseGitObjectReferences("tree", tree(["100644", "a", wide]), "sha256")).toMatchObject([
    {oid: wide},
  ]);
});

test("returns a commit's tree and parents and a tag's target, ignoring other headers and messages", () => {
  // The author line is not valid UTF-8 in latin1 bytes and must not stop the parser. Lines that
  // start with a space continue the mergetag header, so the line holding just a space is not the
  // boundary. The first empty line is, and the tree and parent text after it belongs to the
  // message.
  const commit = [
    `tree ${OID}`,
    `parent ${OTHER}`,
    `parent ${OID}`,
    "author \xe9 <> 0 +0000",
    `mergetag object ${OTHER}`,
    " type commit",
    " ",
    "",
    `tree ${OTHER}\n\nparent x`,
  ].join("\n");
  expect(parseGitObjectReferences("commit", Buffer.from(commit, "latin1"))).toEqual([
    {oid: OID, type: "tree", source: "commit-tree"},
    {oid: OTHER, type: "commit", source: "commit-parent"},
    {oid: OID, type: "commit", source: "commit-parent"},
  ]);
  // For a tag the required type is taken from its type header.
  expect(parseGitObjectReferences("tag", Buffer.from(`object ${OID}\ntype commit\ntag x\n\n`))).toEqual([
    {oid: OID, type: "commit", source: "tag-target"},
  ]);
});

test("rejects malformed or unsupported objects", () => {
  const unsorted = "Git tree entries are not uniquely sorted.";
  const malformed = "Malformed Git tree.";
  // The first three rows stop before the NUL, or one byte short of the 20-byte id. Mode 040000 is
  // refused for its leading zero, as Git writes 40000. The row with the folder a before a.txt is
  // the reverse of the valid order above.
  const trees: [body: Buffer, code: string, message: string][] = [
    [Buffer.from("100644"), "INVALID_OBJECT", malformed],
    [Buffer.from("100644 a"), "INVALID_OBJECT", malformed],
    [tree(["100644", "a"]).subarray(0, -1), "INVALID_OBJECT", malformed],
    [
      tree(["160000", "a"]),
      "UNSUPPORTED_SUBMODULE",
      "Git submodules require a separate complete transfer and are not supported by this format yet.",
    ],
    [tree(["040000", "a"]), "INVALID_OBJECT", "Unsupported Git tree mode."],
    [tree(["100664", "a"]), "INVALID_OBJECT", "Unsupported Git tree mode."],
    [tree(["100644", Buffer.of(0xe9)]), "INVALID_OBJECT", "Invalid UTF-8 is not supported."],
    [tree(["100644", "aux.c"]), "INVALID_PATH", "A source path cannot be represented safely in the sandbox."],
    [tree(["100644", "a:b"]), "INVALID_PATH", "A source path is not a safe relative UTF-8 path."],
    [tree(["100644", "a/b"]), "INVALID_OBJECT", "A Git tree entry must be one path component."],
    [
      tree(["100644", "README"], ["100644", "readme"]),
      "PATH_COLLISION",
      "A historical Git tree contains colliding paths.",
    ],
    [tree(["40000", "a"], ["100644", "a.txt"]), "INVALID_OBJECT", unsorted],
    [tree(["100644", "b"], ["100644", "a"]), "INVALID_OBJECT", unsorted],
    // Byte order: a character above U+FFFF sorts after a full-width letter.
    [tree(["100644", "😀"], ["100644", "\uFF21"]), "INVALID_OBJECT", unsorted],
    [tree(["100644", "a", "0".repeat(40)]), "INVALID_OBJECT", "Invalid Git object identity."],
  ];
  for (const [body, code, message] of trees)
    expect(() => parseGitObjectReferences("tree", body), body.toString("latin1")).toThrow(
      expect.objectContaining({code, message}),
    );

  const headers = "Malformed Git object headers.";
  const oneTree = "A commit must identify exactly one root tree.";
  const oneTarget = "An annotated tag must identify one typed target.";
  // Each text breaks one header rule. A leading newline puts the boundary before any header, and a
  // parent ahead of the tree is refused although both are present. Slicing one digit off leaves an
  // id of 39, and a trailing space counts as part of the id. For tags, file is not an object type,
  // and a repeated object or type line is refused even when both agree.
  const others: [type: "commit" | "tag", text: string, message: string][] = [
    ["commit", `tree ${OID}\n`, "Git commit or tag has no header boundary."],
    ["commit", `\ntree ${OID}\n\n`, headers],
    ["commit", `tree ${OID}\nauthor\n\n`, headers],
    ["commit", `tree ${OID}\nau_thor x\n\n`, headers],
    ["commit", `tree ${OID}\n1a x\n\n`, headers],
    ["commit", `tree ${OID}\nauthor \0\n\n`, headers],
    ["commit", `parent ${OID}\ntree ${OID}\n\n`, oneTree],
    ["commit", `tree ${OID}\ntree ${OID}\n\n`, oneTree],
    ["commit", "author x\n\n", oneTree],
    ["commit", `tree ${OID.slice(1)}\n\n`, "Invalid Git object identity."],
    ["commit", `tree ${OID}\nparent ${OID} \n\n`, "Invalid Git object identity."],
    ["tag", `object ${OID}\n\n`, oneTarget],
    ["tag", `object ${OID}\ntype file\n\n`, oneTarget],
    ["tag", `object ${OID}\ntype tree\ntype tree\n\n`, oneTarget],
    ["tag", `object ${OID}\nobject ${OID}\ntype tree\n\n`, oneTarget],
    ["tag", "object x\ntype tree\n\n", "Invalid Git object identity."],
  ];
  // All of these share one code, so the message is what tells the checks apart.
  for (const [type, text, message] of others)
    expect(() => parseGitObjectReferences(type, Buffer.from(text)), text).toThrow(
      expect.objectContaining({code: "INVALID_OBJECT", message}),
    );
});
