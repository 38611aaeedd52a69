/*
 * Checks which bundles the inspector accepts, what it reports for them and how it refuses the
 * others. Small blobs, trees and a commit are built once at the top, and one valid bundle is
 * assembled from them. The rejection cases mostly edit the bytes of that bundle or pack the same
 * objects in another combination, so that the defect under test stands out. Helpers and shared
 * messages stand between the two tests, and the second test runs a table of cases built from them.
 */
import {deflateSync} from "node:zlib";
import {expect, test} from "vitest";
import {inspectBundle} from "./bundle-inspector.ts";
import {
  blob,
  bundleOf,
  bundleOfTree,
  commit,
  idOf,
  packOf,
  sealed,
  type TestObject,
  tree,
} from "./testing/bundles.ts";
import {canonicalCommit, type GitProjectLimits, settings} from "./transfer-settings.ts";

const inspect = (bundle: Uint8Array, limits?: Partial<GitProjectLimits>) =>
  inspectBundle(bundle, settings({limits}));

const text = blob("text");
const script = blob("#!");
const folder = tree(["100755", "run.sh", script]);
/**
 * The text blob appears under two names, which tests that its size counts twice. The entries are
 * out of bytewise order, since b.txt sorts before bin, so the list comes out right only if the
 * inspector sorts it.
 */
const root = tree(["100644", "a.txt", text], ["40000", "bin", folder], ["100644", "b.txt", text]);
const head = commit(root);
const valid = bundleOfTree(root, folder, text, script);

test("lists a valid bundle's files in bytewise order", async () => {
  // The two non-ASCII names tell UTF-8 order from UTF-16 order. In UTF-8, U+FF21 starts with byte
  // EF and U+1F600 with F0, but in UTF-16 the latter starts with the unit D83D and would sort
  // first. Likewise a.b precedes a/run.sh because a dot is 2E and a slash 2F.
  const names = tree(
    ["100644", "\u{1F600}", text],
    ["100644", "\uFF21", text],
    ["40000", "a", folder],
    ["100644", "a.b", script],
  );
  expect(await inspect(valid)).toMatchObject({
    commit: idOf(head),
    tree: idOf(root),
    totalBytes: 10,
    files: [
      {path: "a.txt", mode: "100644", size: 4, oid: idOf(text)},
      {path: "b.txt", mode: "100644", size: 4, oid: idOf(text)},
      {path: "bin/run.sh", mode: "100755", size: 2, oid: idOf(script)},
    ],
  });
  const {files} = await inspect(bundleOfTree(names, folder, text, script));
  expect(files.map(({path}) => path)).toEqual(["a.b", "a/run.sh", "\uFF21", "\u{1F600}"]);
});

/**
 * Replaces the first match in the valid bundle. Latin-1 maps each byte to one character and back,
 * so the rest of the binary data survives. The pack checksum is not renewed, so an edit inside the
 * pack must fail before the checksum is compared to show its own error, as the version check does.
 */
const changed = (find: string, replacement: string) =>
  Buffer.from(valid.toString("latin1").replace(find, replacement), "latin1");
const packed = (...objects: readonly TestObject[]) => bundleOf(idOf(head), packOf(objects));
/**
 * Names the altered commit in the header, so that the case fails on the commit's content and not
 * on a mismatched id.
 */
const withCommit = (content: string) => {
  const other: TestObject = {type: "commit", content: Buffer.from(content)};
  return bundleOf(idOf(other), packOf([other, root, folder, text, script]));
};
const canonical = canonicalCommit(idOf(root));
/**
 * All names share one blob, and the tree and its file object are otherwise complete, so the names
 * alone decide the outcome.
 */
const entries = (...names: readonly string[]) =>
  bundleOfTree(tree(...names.map(name => ["100644", name, text] as const)), text);

/**
 * Expected when no blank line ends the header near the start: empty input has none, and 1025 extra
 * characters push it out of the searched range.
 */
const HEADER = "Unsupported Git project bundle header.";
/**
 * Expected when a header is found but does not match the one accepted form in full, down to
 * lower-case digits and the branch name.
 */
const SINGLE = "A self-contained single-head project bundle is required.";
const FORMAT = "Unsupported Git pack format.";
/**
 * Several declared sizes sit just above their bounds: 65,537 is one over 64 KiB, 2 ** 24 + 1 one
 * over 16 MiB and 11 one over the lowered file limit. The check uses the declaration, so the large
 * file needs no real data behind it.
 */
const EXPANSION = "The project pack expands beyond its limit.";
const INFLATION = "Invalid or oversized compressed project object.";
const SIZE = "Invalid project object size.";
const COMMIT = "A parentless synthetic project commit is required.";
/**
 * One condition covers three cases: a second commit, a byte left between the last object and the
 * checksum, and a header whose id belongs to a tree.
 */
const ONE = "The bundle must contain exactly one synthetic commit.";
const REGULAR = "Only regular files and directories are supported.";
/**
 * Cutting the last byte leaves a 19-byte id in the final entry, and a bare mode has no space after
 * it.
 */
const MALFORMED = "Malformed project tree.";
const DELTA = "Project bundles must use the supported non-delta transfer format.";

// A row holds the test title, a function that builds the bundle, the expected code and message,
// and limits to lower. Lowered limits let the small fixture cross them, such as 9 total bytes
// against its 10.
test.for<readonly [string, () => Uint8Array, string, string, Partial<GitProjectLimits>?]>([
  [
    "too large",
    () => valid,
    "bundle-limit",
    "The Git project bundle is too large or invalid.",
    {bundleBytes: 100},
  ],
  ["empty", () => Buffer.alloc(0), "invalid-bundle", HEADER],
  ["with a long header", () => changed("# v2", `${"#".repeat(1025)}\n# v2`), "invalid-bundle", HEADER],
  ["of version 3", () => changed("# v2", "# v3"), "invalid-bundle", SINGLE],
  [
    "with a prerequisite",
    () => changed("bundle\n", `bundle\n-${"0".repeat(40)}\n`),
    "invalid-bundle",
    SINGLE,
  ],
  ["with another head", () => changed("lumora-import", "main"), "invalid-bundle", SINGLE],
  ["with two heads", () => changed("import\n", `import\n${idOf(head)} HEAD\n`), "invalid-bundle", SINGLE],
  ["with upper-case digits", () => changed(idOf(head), idOf(head).toUpperCase()), "invalid-bundle", SINGLE],
  ["without a pack", () => bundleOf(idOf(head), Buffer.from("PACK\0\0\0\x02")), "invalid-pack", FORMAT],
  ["with a pack of version 3", () => changed("PACK\0\0\0\x02", "PACK\0\0\0\x03"), "invalid-pack", FORMAT],
  [
    "with a changed object",
    () => valid.with(-30, (valid.at(-30) ?? 0) ^ 1),
    "invalid-pack",
    "The project bundle checksum is invalid.",
  ],
  [
    "with a changed checksum",
    () => valid.with(-1, (valid.at(-1) ?? 0) ^ 1),
    "invalid-pack",
    "The project bundle checksum is invalid.",
  ],
  ["of one object", () => packed(head), "object-limit", "The project pack contains too many objects."],
  [
    "of too many objects",
    () => bundleOf(idOf(head), packOf([head], {count: 36})),
    "object-limit",
    "The project pack contains too many objects.",
    {files: 1},
  ],
  [
    "that ends early",
    () => bundleOf(idOf(head), packOf([head, root], {count: 3})),
    "invalid-pack",
    "The project pack is truncated.",
  ],
  [
    "with an unterminated length",
    () => bundleOf(idOf(head), sealed(Buffer.from(`PACK\0\0\0\x02\0\0\0\x02${"\xff".repeat(30)}`, "latin1"))),
    "invalid-pack",
    "Invalid Git object length.",
  ],
  [
    "with an offset delta",
    () => packed(head, {type: "offset-delta", content: Buffer.alloc(9)}),
    "unsupported-delta",
    DELTA,
  ],
  [
    "with a reference delta",
    () => packed(head, {type: "reference-delta", content: Buffer.alloc(9)}),
    "unsupported-delta",
    DELTA,
  ],
  [
    "with a tag",
    () => packed(head, {type: "tag", content: Buffer.alloc(9)}),
    "invalid-pack",
    "Unsupported project object type.",
  ],
  [
    "with a large file",
    () => packed(head, {...text, declared: 11, compressed: Buffer.alloc(9)}),
    "expansion-limit",
    EXPANSION,
    {fileBytes: 10},
  ],
  ["with a large commit", () => packed({...head, declared: 65_537}, text), "expansion-limit", EXPANSION],
  ["with a large tree", () => packed(head, {...root, declared: 2 ** 24 + 1}), "expansion-limit", EXPANSION],
  [
    "with a size beyond the safe integer range",
    () => packed(head, {...root, declared: 2 ** 52}),
    "expansion-limit",
    EXPANSION,
  ],
  [
    "with an object that is not compressed",
    () => packed(head, {...text, compressed: text.content}),
    "invalid-pack",
    INFLATION,
  ],
  [
    "with an object that expands",
    () => packed(head, {...text, compressed: deflateSync(Buffer.alloc(1e6))}),
    "invalid-pack",
    INFLATION,
  ],
  ["with a truncated object", () => packed(head, {...text, declared: 5}), "invalid-pack", SIZE],
  [
    "with a duplicate object",
    () => packed(head, text, text),
    "invalid-pack",
    "Duplicate objects are not supported in project bundles.",
  ],
  [
    "with a parent",
    () => withCommit(canonical.replace("author", `parent ${idOf(head)}\nauthor`)),
    "invalid-commit",
    COMMIT,
  ],
  [
    "with another author",
    () => withCommit(canonical.replace("Lumora Import", "Ada")),
    "invalid-commit",
    COMMIT,
  ],
  ["with another time", () => withCommit(canonical.replace("0 +0000", "1 +0000")), "invalid-commit", COMMIT],
  ["with another message", () => withCommit(`${canonical}\n`), "invalid-commit", COMMIT],
  ["with two commits", () => packed(head, commit(folder), root, folder, text, script), "invalid-pack", ONE],
  [
    "with stray bytes",
    () => bundleOf(idOf(head), packOf([head, root, folder, text, script], {stray: "x"})),
    "invalid-pack",
    ONE,
  ],
  [
    "that names another commit",
    () => bundleOf(idOf(root), packOf([head, root, folder, text, script])),
    "invalid-pack",
    ONE,
  ],
  [
    "with a truncated tree entry",
    () => bundleOfTree({type: "tree", content: root.content.subarray(0, -1)}),
    "invalid-tree",
    MALFORMED,
  ],
  [
    "with an entry without a name",
    () => bundleOfTree({type: "tree", content: Buffer.from("100644")}),
    "invalid-tree",
    MALFORMED,
  ],
  ["with a link", () => bundleOfTree(tree(["120000", "a", text]), text), "invalid-tree", REGULAR],
  ["with a submodule", () => bundleOfTree(tree(["160000", "a", head])), "invalid-tree", REGULAR],
  [
    "with a padded mode",
    () => bundleOfTree(tree(["040000", "a", folder]), folder, script),
    "invalid-tree",
    REGULAR,
  ],
  ["with a path for a name", () => entries("a/b"), "invalid-tree", REGULAR],
  [
    "with a name that is not UTF-8",
    () => bundleOfTree(tree(["100644", Buffer.from([0xe9]), text]), text),
    "invalid-tree",
    REGULAR,
  ],
  [
    "with a parent folder",
    () => entries(".."),
    "invalid-path",
    "The project contains an unsupported file path.",
  ],
  [
    "with a private file",
    () => entries(".env"),
    "private-path",
    "Private configuration and credential files cannot be imported.",
  ],
  [
    "with names that collide",
    () => entries("Read.me", "read.me"),
    "path-conflict",
    "Project file paths conflict on supported filesystems.",
  ],
  ["without a folder", () => bundleOfTree(root, text), "invalid-tree", "A project tree object is missing."],
  [
    "without a file",
    () => bundleOfTree(root, folder, text),
    "invalid-tree",
    "A project file object is missing.",
  ],
  [
    "with a folder for a file",
    () => bundleOfTree(tree(["100644", "a", folder]), folder, script),
    "invalid-tree",
    "A project file object is missing.",
  ],
  [
    "with too many files",
    () => valid,
    "size-limit",
    "Expanded project files exceed their limit.",
    {files: 2},
  ],
  [
    "with too many bytes",
    () => valid,
    "size-limit",
    "Expanded project files exceed their limit.",
    {totalBytes: 9},
  ],
  [
    "with more blobs than files",
    () => bundleOfTree(root, folder, text, script, blob("more")),
    "size-limit",
    "Expanded project files exceed their limit.",
    {files: 2},
  ],
  [
    "with an unreferenced blob",
    () => bundleOfTree(root, folder, text, script, blob("more")),
    "unreachable-object",
    "Unreachable Git objects cannot be included in a project transfer.",
  ],
])("rejects a bundle %s", async ([, build, code, message, limits]) => {
  // Both fields are compared because codes such as invalid-pack are shared by many failures, and
  // the message narrows down which check refused the bundle.
  await expect(inspect(build(), limits)).rejects.toMatchObject({code, message});
});
