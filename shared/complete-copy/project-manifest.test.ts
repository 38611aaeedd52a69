/*
 * Exercises manifest validation, canonical serialization, the summary counts and the helpers for
 * paths, ref names and commit counts. Two fixtures, a Git repository and a plain folder, pass
 * validation as they stand. The failure tests spread a small change over the repository fixture
 * and expect one particular error. Because validation stops at the first violation, such a case
 * works only while the checks that run before the intended one still pass, so a change to a
 * fixture or to the order of checks can alter which message appears.
 */
import {expect, test} from "vitest";
import {commitCountInputs, isFullProjectPath, validRefName} from "./copy-names.ts";
import {canonicalManifestJSON, summaryFromManifest, validateFullProjectManifest} from "./project-manifest.ts";

/**
 * Four distinct 40-digit object ids, so that a commit, tree or parent that ends up in the wrong
 * field changes the expected text.
 */
const [A, B, C, D] = ["a", "b", "c", "d"].map(digit => digit.repeat(40)) as [string, string, string, string];
const SHA = "0123456789abcdef".repeat(4);
/**
 * Entries may share an oid and a digest, because only paths have to be unique. The default of one
 * byte matters to the totals: the repository fixture adds up to 2 + 3 + 1 + 0 = 6.
 */
const file = (path: string, bytes = 1, mode = "100644") => ({path, mode, bytes, oid: D, sha256: SHA});

/** A manifest that uses every feature, with its keys deliberately out of order. */
const repository = {
  format: "git-history-v1",
  version: 1,
  objectFormat: "sha1",
  source: {subdirectory: "packages/ü", kind: "git", ignoreDefaults: []},
  head: {commit: A, ref: "refs/heads/main", kind: "branch"},
  refs: [
    {oid: A, name: "refs/heads/main"},
    {symbolicTarget: "refs/remotes/origin/main", name: "refs/remotes/origin/HEAD", oid: B},
    {name: "refs/remotes/origin/main", oid: B},
    {name: "refs/tags/é\u{1F600}", oid: C},
  ],
  refsNotCarried: [{reason: "stash", name: "refs/stash"}],
  commitCount: 7,
  working: {tree: B, commit: C, parent: A, kind: "snapshot"},
  files: [file("a.b", 2), file('a/"q\\', 3, "100755"), file("\uFFFD"), file("\u{1F600}", 0, "120000")],
  totals: {bytes: 6, files: 4},
  withheld: [
    {path: ".env", rule: "env-file", inHistory: true},
    {path: "id_rsa", rule: "ssh-private-key", inHistory: false},
  ],
};

/**
 * Keeps the files and totals of the repository fixture and replaces what depends on Git. A folder
 * source is accepted only with an unborn HEAD on refs/heads/main, no refs in either list and an
 * empty subdirectory. With no HEAD commit, the commit count is 0 and the snapshot has no parent.
 */
const folder = {
  ...repository,
  source: {kind: "folder", subdirectory: "", ignoreDefaults: ["node_modules/", ".DS_Store"]},
  head: {kind: "unborn", ref: "refs/heads/main", commit: null},
  refs: [],
  refsNotCarried: [],
  commitCount: 0,
  working: {kind: "snapshot", commit: C, tree: B, parent: null},
  withheld: [],
};

test("canonical JSON does not depend on key order", () => {
  // The last two file paths pin the sort order. U+FFFD starts with byte EF in UTF-8 and U+1F600
  // with F0, so U+FFFD comes first. A plain string comparison would reverse them, since the
  // emoji's first UTF-16 unit is D83D.
  const manifest = validateFullProjectManifest(repository);
  const text = canonicalManifestJSON(manifest);
  expect(text).toBe(
    `{"version":1,"format":"git-history-v1","objectFormat":"sha1",` +
      `"source":{"kind":"git","subdirectory":"packages/ü","ignoreDefaults":[]},` +
      `"head":{"kind":"branch","ref":"refs/heads/main","commit":"${A}"},` +
      `"refs":[{"name":"refs/heads/main","oid":"${A}"},` +
      `{"name":"refs/remotes/origin/HEAD","oid":"${B}","symbolicTarget":"refs/remotes/origin/main"},` +
      `{"name":"refs/remotes/origin/main","oid":"${B}"},{"name":"refs/tags/é😀","oid":"${C}"}],` +
      `"refsNotCarried":[{"name":"refs/stash","reason":"stash"}],"commitCount":7,` +
      `"working":{"kind":"snapshot","commit":"${C}","tree":"${B}","parent":"${A}"},` +
      `"files":[{"path":"a.b","mode":"100644","bytes":2,"oid":"${D}","sha256":"${SHA}"},` +
      `{"path":"a/\\"q\\\\","mode":"100755","bytes":3,"oid":"${D}","sha256":"${SHA}"},` +
      `{"path":"\uFFFD","mode":"100644","bytes":1,"oid":"${D}","sha256":"${SHA}"},` +
      `{"path":"😀","mode":"120000","bytes":0,"oid":"${D}","sha256":"${SHA}"}],` +
      `"totals":{"files":4,"bytes":6},"withheld":[{"path":".env","rule":"env-file","inHistory":true},` +
      `{"path":"id_rsa","rule":"ssh-private-key","inHistory":false}]}`,
  );
  // Plain stringification gives the same text, so validation must already have rebuilt the nested
  // records in canonical key order.
  expect(JSON.stringify(manifest)).toBe(text);
  // Serialization sorts the lists again, so a reversed file list yields the same text and
  // therefore the same digest.
  expect(canonicalManifestJSON({...manifest, files: manifest.files.toReversed()})).toBe(text);
  // A receiver that parses the text, validates it and serializes it again must get identical text,
  // or the digests would differ.
  expect(canonicalManifestJSON(validateFullProjectManifest(JSON.parse(text)))).toBe(text);
  // Immutability has to reach the nested entries, which freezing the outer object alone would not
  // achieve.
  expect(Object.isFrozen(manifest.files[0])).toBe(true);
  // The count of 4 refs includes the symbolic one but not refs/stash, which was not carried.
  expect(summaryFromManifest(manifest)).toEqual({
    fileCount: 4,
    treeBytes: 6,
    commitCount: 7,
    refCount: 4,
    withheldCount: 2,
  });
  // There is no assertion because the call throws, and so fails the test, if the folder fixture is
  // rejected.
  validateFullProjectManifest(folder);
});

test("reports the first rule that a manifest violates", () => {
  const ref = (name: string, more = {}) => ({name, oid: A, ...more});
  // Each case holds the top-level fields to replace, the exact message and, where the error
  // carries them, its details. Replacement is shallow, so a case that alters one nested field
  // spreads the nested record itself. For example, a commit count of 0 passes the source, HEAD and
  // ref checks and then fails because HEAD is at a commit.
  const cases: [object, string, object?][] = [
    [{version: 2}, "The manifest version or format is not supported."],
    [{objectFormat: "sha256"}, "Only SHA-1 Git repositories can be copied."],
    [{extra: 1}, "The manifest has an unexpected field."],
    [{source: []}, "The manifest source must be an object."],
    [{source: {kind: "git", ignoreDefaults: []}}, "The manifest source is missing subdirectory."],
    [{source: {...repository.source, subdirectory: "../x"}}, "The manifest source folder is not valid."],
    [{source: {...repository.source, ignoreDefaults: ["x"]}}, "A Git source has no folder exclusions."],
    [{source: {...folder.source, ignoreDefaults: ["x", "x"]}}, "The folder exclusions are not valid."],
    [
      {source: {...folder.source, ignoreDefaults: Array(65).fill("x")}},
      "The folder exclusions have too many entries (65; the most is 64).",
    ],
    [{source: folder.source}, "A plain folder has no Git history."],
    [{head: {kind: "branch", ref: "refs/tags/x", commit: A}}, "The manifest HEAD is not valid."],
    [
      {head: {kind: "detached", ref: "refs/heads/x", commit: A}},
      "The manifest HEAD has an unexpected field.",
    ],
    [{head: {...repository.head, ref: "refs/heads/x"}}, "The HEAD branch is not among the carried refs."],
    [
      {head: {kind: "unborn", ref: "refs/heads/main", commit: null}},
      "An unborn HEAD branch cannot be a carried ref.",
    ],
    [{refs: {}}, "The carried refs must be a list."],
    [{refs: [ref("refs/notes/x")]}, "A carried ref is not valid."],
    [
      {refs: [ref("refs/heads/main"), ref("refs/heads/main")]},
      "Carried refs must be unique and sorted by UTF-8 bytes.",
    ],
    [
      {refs: [ref("refs/heads/main"), ref("refs/heads/x", {oid: B, symbolicTarget: "refs/heads/main"})]},
      "A symbolic ref must name another carried, non-symbolic ref with the same object.",
    ],
    [{refsNotCarried: [{name: "refs/x", reason: "lost"}]}, "A ref not carried is not valid."],
    [
      {refsNotCarried: [{name: "refs/heads/main", reason: "stash"}]},
      "A ref cannot be both carried and not carried.",
    ],
    [{commitCount: 0}, "The commit count does not include HEAD."],
    [{commitCount: 1.5}, "The commit count is not valid."],
    [{...folder, commitCount: 1}, "A project without history has no commits."],
    [{working: {kind: "clean", commit: B, tree: B}}, "A clean working tree must be the HEAD commit."],
    [{working: {...repository.working, parent: null}}, "The working snapshot must have HEAD as its parent."],
    [{files: [file("b"), file("a")]}, "Project files must be unique and sorted by UTF-8 bytes.", {path: "a"}],
    [{files: [file("b", -1)]}, "A project file entry is not valid.", {path: "b"}],
    [
      {files: [file("a"), file("a.b"), file("a/b")]},
      "A project path is both a file and a folder.",
      {path: "a/b"},
    ],
    [{totals: {files: 4, bytes: 5}}, "The project totals do not match the files."],
    [
      {withheld: [{path: "id_rsa", rule: "pem", inHistory: false}]},
      "A withheld file entry is not valid.",
      {path: "id_rsa"},
    ],
    [
      {...folder, withheld: [{path: ".env", rule: "env-file", inHistory: true}]},
      "A project without history cannot hold a withheld file in its history.",
      {path: ".env"},
    ],
    [
      {
        files: [file("id_rsa")],
        totals: {files: 1, bytes: 1},
        withheld: [{path: "id_rsa", rule: "ssh-private-key", inHistory: false}],
      },
      "A withheld file is also in the project copy.",
      {path: "id_rsa"},
    ],
  ];
  // The message doubles as the label of a failing case. Details are compared only where the case
  // lists them; spreading undefined adds nothing to the expected object.
  for (const [change, message, details] of cases)
    expect(() => validateFullProjectManifest({...repository, ...change}), message).toThrow(
      expect.objectContaining({code: "MANIFEST_INVALID", message, ...(details && {details})}),
    );
  // Destructuring removes the key altogether, which setting it to undefined would not do.
  const {withheld: _, ...incomplete} = repository;
  expect(() => validateFullProjectManifest(incomplete)).toThrow("The manifest is missing withheld.");
});

test("uses distinct error codes for sizes, credentials and paths", () => {
  const check = (change: object, limits = {}) =>
    validateFullProjectManifest({...repository, ...change}, limits);
  // The fixture has 4 files, one more than this limit.
  expect(() => check({}, {maxFiles: 3})).toThrow(
    expect.objectContaining({code: "TOO_MANY_FILES", details: {count: 4, max: 3}}),
  );
  // A null limit means the default, so the file count passes and the 6 bytes are then measured
  // against 5.
  expect(() => check({}, {maxTreeBytes: 5, maxFiles: null})).toThrow(
    expect.objectContaining({
      code: "TREE_TOO_LARGE",
      message: "This project is 6 bytes; the most this server accepts is 5 bytes.",
    }),
  );
  // The totals agree with the single file, which leaves its size as the only problem. No limits
  // are passed, so this also requires the default tree limit to be below 8,000,000,001 bytes.
  const large = {files: [file("big", 8_000_000_001)], totals: {files: 1, bytes: 8_000_000_001}};
  expect(() => check(large)).toThrow(expect.objectContaining({code: "TREE_TOO_LARGE"}));
  // The totals still say 4 files and 6 bytes here. The credential error wins because the files are
  // checked before the totals.
  expect(() => check({files: [file("x/.env")]})).toThrow(
    expect.objectContaining({code: "CREDENTIAL_FILE_PRESENT", details: {path: "x/.env"}}),
  );
  expect(() => check({files: [file(".git/x")]})).toThrow(
    expect.objectContaining({code: "PATH_UNSUPPORTED", details: {path: ".git/x"}}),
  );
});

test("validates paths and ref names like Git, and rejects aliases of .git", () => {
  // The last path is 2048 characters of two bytes each, 4096 bytes in all. With one more byte it
  // appears among the rejected paths below, so the limit counts UTF-8 bytes and not characters.
  for (const path of ["a", ".gitignore", "git~x", "a/..b/c", "con", "a:b", "back\\slash", "é".repeat(2048)])
    expect(isFullProjectPath(path), path).toBe(true);
  // Aliases of .git are caught in any letter case, with trailing dots and spaces, and in the short
  // form with digits after the tilde, while "git~x" above stays valid. The lone surrogate is
  // rejected because it has no UTF-8 encoding.
  for (const path of [
    "",
    "/a",
    "a/",
    "a//b",
    "./a",
    "a/..",
    ".GIT",
    "a/.git. ./b",
    "GIT~12",
    "a\nb",
    "\uD800",
    `${"é".repeat(2048)}a`,
  ])
    expect(isFullProjectPath(path), path).toBe(false);

  // The prefix "refs/heads/" has 11 characters, so 244 more make 255, the longest name accepted.
  // The list below tries 256.
  for (const name of [
    "refs/heads/a",
    "refs/tags/é",
    `refs/heads/${"a".repeat(244)}`,
    "refs/heads/refs/heads/x",
  ])
    expect(validRefName(name), name).toBe(true);
  // The ".lock" rule applies to each component of the name, not just to the last.
  for (const name of [
    "refs/heads/",
    "refs/notes/x",
    "refs/heads/a.lock/b",
    "refs/heads/.x",
    "refs/heads/a..b",
    "refs/heads/a@{b",
    "refs/heads/a b",
    "refs/heads/a/",
    "refs/heads/a.",
    `refs/heads/${"a".repeat(245)}`,
  ])
    expect(validRefName(name), name).toBe(false);
});

test("counts commits from fully peeled refs", () => {
  const refs = [
    {oid: C, peeled: B, peeledType: "commit"},
    {oid: D, peeled: D, peeledType: "tree"},
  ];
  // C is a ref's own object that peels to commit B, so B is counted in its place. D peels to a
  // tree and contributes nothing, and A comes from HEAD.
  expect(commitCountInputs(refs, A)).toEqual([A, B]);
  expect(commitCountInputs([], null)).toEqual([]);
  // A peeled type of "tag" means that peeling stopped too early. That is an error, whereas a tree
  // is skipped, because ignoring the tag could lose the commits behind it.
  expect(() => commitCountInputs([{oid: C, peeled: B, peeledType: "tag"}], null)).toThrow("not fully peeled");
});
