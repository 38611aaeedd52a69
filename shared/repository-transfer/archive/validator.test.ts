/*
 * Runs validateRepositoryTransferV2 on real archives in a temporary folder and checks its results
 * and its exact error codes and messages. Several tests start from sample, a valid archive, and
 * spoil one thing: either the manifest, through a Change passed to write, or the files on disk
 * after writing. The tests share the folder and a counter that gives each archive its own
 * directory name.
 */
import {
  appendFileSync,
  cpSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterAll, expect, test} from "vitest";
import {DEFAULT_LIMITS, validateRepositoryTransferV2} from "../repository-transfer.ts";
import {createTestArchive, type DraftManifest, indexFile, type TestArchive} from "../testing/archives.ts";

/**
 * The real path is needed because validation returns a resolved directory, which the first test
 * compares with the path it passed in. Where the system's temporary folder is itself reached
 * through a symlink, the two would differ.
 */
const folder = realpathSync(mkdtempSync(join(tmpdir(), "lumora-transfer-test-")));
afterAll(() => rmSync(folder, {recursive: true, force: true}));
let written = 0;

type Change = (manifest: DraftManifest) => void;

function write(archive: TestArchive, change?: Change): string {
  const path = join(folder, String(++written));
  archive.write(path, change);
  return path;
}

/**
 * The first 42 characters are the version line without its newline. Later cases cut the text there
 * to test what counts as a pointer.
 */
const LFS_POINTER = "version https://git-lfs.github.com/spec/v1\noid sha256:0\n";

/** Two commits, a symlink, an index with every supported extension, and two files with identical contents. */
function sample(): TestArchive {
  // The order of these calls matters, because the rejection cases pick files, refs and objects by
  // position. For example, files[0] is docs/link with 7 bytes, files[2] is text with 5, and
  // refs[1] is the symbolic refs/remotes/origin/HEAD.
  const archive = createTestArchive();
  const text = archive.object("blob", "text\n");
  const link = archive.object("blob", "../text");
  const old = archive.object("blob", "old\n");
  const docs = archive.tree([["120000", "link", link]]);
  const first = archive.commit(archive.tree([["100644", "text", old]]));
  const tree = archive.tree([
    ["40000", "docs", docs],
    ["100644", "text", text],
  ]);
  const last = archive.commit(tree, first);
  const id = (oid: string) => Buffer.from(oid, "hex");
  archive.ref("refs/heads/main", last);
  // Added before its target, which is allowed because chains are followed after all refs have been
  // collected. Both carry the id of the first commit, as a symbolic ref must share its target's
  // id.
  archive.ref("refs/remotes/origin/HEAD", first, "refs/remotes/origin/main");
  archive.ref("refs/remotes/origin/main", first);
  archive.ref("refs/tags/blob", text);
  archive.ref("refs/tags/v1", archive.object("tag", `object ${last}\ntype commit\ntag v1\n\n`));
  archive.head = {kind: "symbolic", ref: "refs/heads/main", oid: last};
  // The escape \x00 takes two hex digits, so \x002 is a NUL followed by the digit 2. TREE thus
  // holds an empty path for the root with 2 entries and 1 subtree, then docs with 1 entry and no
  // subtree. REUC gives three modes for the path, and an id follows only for a nonzero mode, hence
  // a single id here.
  archive.index = indexFile(
    [
      {path: "docs/link", mode: "120000", oid: link},
      {path: "text", oid: text},
    ],
    [
      ["TREE", Buffer.concat([Buffer.from("\x002 1\n"), id(tree), Buffer.from("docs\x001 0\n"), id(docs)])],
      ["REUC", Buffer.concat([Buffer.from("text\x00100644\x000\x000\x00"), id(old)])],
    ],
  );
  archive.directory("empty");
  archive.file("docs/link", "../text", "120000");
  // This file is in neither the index nor a commit, so the sample also covers an untracked file.
  // It has the same contents, and so the same digest, as text.
  archive.file("docs/copy", "text\n", "100755");
  archive.file("text", "text\n");
  return archive;
}

test("accepts a valid archive and returns its exact contents", async () => {
  const path = write(sample());
  const validation = await validateRepositoryTransferV2(path);
  // The 17 bytes are 7 for the link target ../text and 5 for each of the two files with text and a
  // newline. The 9 objects are 3 blobs, 3 trees, 2 commits and 1 tag.
  expect(validation).toEqual({
    directory: path,
    manifest: JSON.parse(readFileSync(join(path, "manifest.json"), "utf8")),
    manifestSha256: "fa54aad1d1efbaaf620425c8694c4680039f6411759bacd2e6d358c3bf9e8e91",
    fileCount: 3,
    totalFileBytes: 17,
    objectCount: 9,
    totalObjectBytes: 569,
  });
  // The expected ids and digests come from Git and an independent canonical JSON writer.
  expect(validation.manifest.source.snapshotSha256).toBe(
    "1464ac1ff7fa4bcaf6e2f4465cab36a2e08d70ea73eaa560630208fc34d54ed0",
  );
  const frozen = [validation, validation.manifest, validation.manifest.files, validation.manifest.files[0]];
  expect(frozen.every(Object.isFrozen)).toBe(true);

  // The link leads back to the folder itself. The path goes through it, steps out with .. and in
  // again, and ends with a slash, yet must give the plain directory. A transfer root that is
  // itself a link is refused in a later test.
  symlinkSync(folder, join(folder, "way"));
  const throughLink = join(folder, "way", String(written));
  expect((await validateRepositoryTransferV2(`${throughLink}/../${written}/`)).directory).toBe(path);
});

test("accepts unborn, detached and empty checkouts", async () => {
  const unborn = createTestArchive("sha256");
  unborn.file("a", "");
  const detached = createTestArchive("sha256");
  detached.head = {kind: "detached", oid: detached.commit(detached.tree([]))};
  for (const archive of [unborn, detached, createTestArchive()])
    await expect(validateRepositoryTransferV2(write(archive))).resolves.toBeDefined();
});

/**
 * Messages are compared in full, so a change of wording in the validator must be repeated here.
 */
const COLLISION = "Source paths collide by case, normalization, or file/directory identity.";
const GONE = "The archive is unavailable, malformed, or changed during validation.";
const FIELDS = "Unexpected or missing manifest fields.";
const WRONG_TYPE = "A Git object has the wrong referenced type.";
const BAD_ID = "Invalid Git object identity.";
const BAD_REF = "Invalid Git reference.";
const BAD_OBJECT = "Object metadata is invalid or duplicated.";
const OUTSIDE = "The archive contains objects outside the declared reachable graph and index.";
const INCOMPLETE = "The original Git graph is incomplete.";
const INDEX_DIFFERS = "The inert source index does not match its logical entries.";
const INDEX_ABSENT = "Absent source index has nonempty metadata.";
const CONTENTS_DIFFER = "A working-file digest or size does not match.";
const MISSING_PARENT = "The source directory inventory is incomplete.";
const REF_DIFFERS = "A symbolic reference target is missing or inconsistent.";
/**
 * A well-formed id that no object in the sample has. It passes the format check, so the cases
 * using it reach the later lookups.
 */
const NO_OBJECT = "9".repeat(40);

type RejectedCase = readonly [code: string, message: string, change: Change];

/**
 * Replaces whole top-level members without merging, so setting source to an empty object leaves it
 * with no fields at all.
 */
const set =
  (members: Record<string, unknown>): Change =>
  manifest =>
    void Object.assign(manifest, members);
/**
 * A position outside the list changes a throwaway object. The archive then stays valid and the
 * case fails, so a wrong position does not pass unnoticed.
 */
const alter =
  (list: "refs" | "objects" | "files", position: number, members: Record<string, unknown>): Change =>
  manifest =>
    void Object.assign(manifest[list].at(position) ?? {}, members);

test("rejects a manifest that does not match the stored data", async () => {
  const head = (value: unknown) => set({head: value});
  const index =
    (members: Record<string, unknown>): Change =>
    manifest =>
      void Object.assign(manifest.index, members);
  // Some cases depend on which check runs first: with both refs and files set to an object, the
  // message names refs. The cycle case works because refs[1] and refs[2] share an id; pointing
  // refs[1] at refs/heads/main fails instead because that ref has the other commit's id. Retyping
  // a blob as a tag changes its computed id, since Git hashes the type together with the contents.
  const rejectedCases: RejectedCase[] = [
    ["INVALID_MANIFEST", FIELDS, set({extra: 1})],
    ["INVALID_MANIFEST", FIELDS, manifest => void delete manifest.head],
    ["INVALID_MANIFEST", "Unsupported repository transfer format.", set({version: 1})],
    ["INVALID_MANIFEST", "Unsupported repository transfer format.", set({format: "zip"})],
    ["INVALID_MANIFEST", "Unsupported Git object format.", set({objectFormat: "md5"})],
    ["INVALID_MANIFEST", "refs must be an array.", set({refs: {}, files: {}})],
    ["INVALID_MANIFEST", "directories must be an array.", set({directories: null})],
    ["INVALID_MANIFEST", FIELDS, set({source: {}})],
    [
      "INCOMPLETE_TRANSFER",
      "The complete source manifest digest does not match.",
      set({source: {snapshotSha256: "0"}}),
    ],
    ["INVALID_MANIFEST", FIELDS, set({completeness: {complete: true}})],
    [
      "INCOMPLETE_TRANSFER",
      "Partial repository transfers are not accepted.",
      ({completeness}) => void Object.assign(completeness, {complete: 1}),
    ],
    ...["fileCount", "totalFileBytes", "objectCount", "totalObjectBytes"].map(
      (name): RejectedCase => [
        "INCOMPLETE_TRANSFER",
        "Completeness counts do not match the complete archive.",
        ({completeness}) => void Object.assign(completeness, {[name]: 1}),
      ],
    ),

    ["PATH_COLLISION", COLLISION, ({directories}) => void directories.push("TEXT")],
    ["PATH_COLLISION", COLLISION, alter("files", 0, {path: "empty"})],
    ["INVALID_PATH", "A source path is not a safe relative UTF-8 path.", alter("files", 0, {path: null})],
    ["INVALID_MANIFEST", FIELDS, alter("files", 0, {extra: 1})],
    ["INVALID_MANIFEST", "Invalid working-file metadata.", alter("files", 0, {mode: "100600"})],
    ["INVALID_MANIFEST", "Invalid working-file metadata.", alter("files", 0, {sha256: "../../etc/passwd"})],
    ["INVALID_MANIFEST", "Invalid File size.", alter("files", 0, {size: -1})],
    ["INVALID_MANIFEST", "Invalid File size.", alter("files", 0, {size: "7"})],
    ["INCOMPLETE_TRANSFER", CONTENTS_DIFFER, alter("files", 0, {size: 8})],
    ["INCOMPLETE_TRANSFER", CONTENTS_DIFFER, alter("files", 2, {size: 6})],
    ["UNSAFE_SYMLINK", "A symlink target exceeds the supported path size.", alter("files", 0, {size: 4097})],
    ["UNSAFE_SYMLINK", "A symlink escapes the project root.", alter("files", 0, {path: "link"})],
    ["INVALID_ARCHIVE", GONE, alter("files", 0, {sha256: "a".repeat(64)})],
    ["INCOMPLETE_TRANSFER", MISSING_PARENT, ({directories}) => void directories.splice(0, 2, "empty")],
    ["INCOMPLETE_TRANSFER", MISSING_PARENT, alter("files", 2, {path: "x/text"})],
    [
      "INCOMPLETE_TRANSFER",
      "A parent source directory is missing.",
      ({directories}) => void directories.push("x/y"),
    ],

    ["INVALID_OBJECT", BAD_ID, alter("objects", 0, {oid: "A".repeat(40)})],
    ["INVALID_OBJECT", BAD_OBJECT, alter("objects", 0, {type: "file"})],
    ["INVALID_OBJECT", BAD_OBJECT, ({objects}) => void objects.push(...objects.slice(0, 1))],
    [
      "INVALID_OBJECT",
      "A Git object body does not match its original identity.",
      alter("objects", 0, {size: 4}),
    ],
    [
      "INVALID_OBJECT",
      "A Git object body does not match its original identity.",
      alter("objects", 0, {type: "tag"}),
    ],
    ["INVALID_ARCHIVE", GONE, alter("objects", 0, {oid: NO_OBJECT})],
    ["MISSING_OBJECT", INCOMPLETE, ({objects}) => void objects.shift()],

    ["INVALID_MANIFEST", BAD_REF, alter("refs", 0, {name: "HEAD"})],
    ["INVALID_MANIFEST", BAD_REF, alter("refs", 0, {symbolicTarget: null})],
    ["INVALID_OBJECT", BAD_ID, alter("refs", 0, {oid: null})],
    ["PATH_COLLISION", COLLISION, alter("refs", 3, {name: "refs/heads/Main"})],
    ["PATH_COLLISION", COLLISION, alter("refs", 3, {name: "refs/heads/main/x"})],
    ["MISSING_OBJECT", INCOMPLETE, alter("refs", 3, {oid: NO_OBJECT})],
    ["MISSING_OBJECT", REF_DIFFERS, alter("refs", 1, {symbolicTarget: "refs/heads/none"})],
    ["MISSING_OBJECT", REF_DIFFERS, alter("refs", 1, {symbolicTarget: "refs/heads/main"})],
    [
      "INVALID_OBJECT",
      "Symbolic Git references contain a cycle.",
      alter("refs", 2, {symbolicTarget: "refs/remotes/origin/HEAD"}),
    ],
    ["INVALID_OBJECT", WRONG_TYPE, alter("refs", 3, {name: "refs/heads/blob"})],

    ["INVALID_MANIFEST", FIELDS, head(null)],
    ["INVALID_MANIFEST", FIELDS, head({kind: "symbolic", ref: "refs/heads/main"})],
    ["INVALID_MANIFEST", "Invalid HEAD kind.", head({kind: "other", oid: NO_OBJECT})],
    ["INVALID_MANIFEST", "Invalid symbolic HEAD.", head({kind: "symbolic", ref: "main", oid: null})],
    [
      "INVALID_MANIFEST",
      "Unborn HEAD contradicts an existing reference.",
      head({kind: "symbolic", ref: "refs/heads/main", oid: null}),
    ],
    [
      "MISSING_OBJECT",
      "HEAD does not match its original reference.",
      head({kind: "symbolic", ref: "refs/heads/main", oid: NO_OBJECT}),
    ],
    [
      "MISSING_OBJECT",
      "HEAD does not match its original reference.",
      head({kind: "symbolic", ref: "refs/heads/x", oid: NO_OBJECT}),
    ],
    [
      "INVALID_OBJECT",
      WRONG_TYPE,
      manifest => void Object.assign(manifest, {head: {kind: "detached", oid: manifest.objects[0]?.oid}}),
    ],

    ["INVALID_INDEX", "Invalid source index metadata.", index({present: "true"})],
    ["INVALID_INDEX", "Invalid source index metadata.", index({entries: null})],
    ["INVALID_INDEX", INDEX_ABSENT, index({present: false})],
    [
      "INVALID_ARCHIVE",
      "An undeclared source index is present.",
      index({present: false, sha256: null, size: 0, version: null, entries: []}),
    ],
    ["INVALID_INDEX", INDEX_DIFFERS, index({sha256: "0".repeat(64)})],
    ["INVALID_INDEX", INDEX_DIFFERS, index({size: 1})],
    ["INVALID_INDEX", INDEX_DIFFERS, index({version: 3})],
    ["INVALID_INDEX", INDEX_DIFFERS, ({index}) => void index.entries.pop()],
    [
      "INVALID_INDEX",
      INDEX_DIFFERS,
      ({index}) => void Object.assign(index.entries[0] ?? {}, {skipWorktree: true}),
    ],
    ["INVALID_INDEX", INDEX_DIFFERS, ({index}) => void Object.assign(index.entries[0] ?? {}, {extra: 1})],
  ];
  for (const [code, message, change] of rejectedCases)
    await expect(validateRepositoryTransferV2(write(sample(), change)), `${change}`).rejects.toMatchObject({
      code,
      message,
    });
});

test("rejects forbidden content wherever it appears", async () => {
  const build = (fill: (archive: TestArchive) => void) => {
    const archive = createTestArchive();
    fill(archive);
    return archive;
  };
  // Puts the entries in the tree of a parent commit whose child has an empty tree. The content is
  // thus reachable through history alone, not from the newest tree or the working files.
  const history = (...entries: (readonly [mode: string, name: string, content: string])[]) =>
    build(archive => {
      const tree = archive.tree(
        entries.map(([mode, name, content]) => [mode, name, archive.object("blob", content)]),
      );
      archive.ref("refs/heads/x", archive.commit(archive.tree([]), archive.commit(tree)));
    });
  // No ref is added, so the blob is reachable through the index alone. A nonzero stage marks an
  // unmerged entry, whose target must be checked as well.
  const indexed = (content: string, stage: number) =>
    build(archive => {
      const oid = archive.object("blob", content);
      archive.index = indexFile([{path: "a", mode: "120000", oid, stage}]);
    });
  // Here the three modes are 0, 120000 and 0, so one id follows, for the second stage. The
  // ordinary entry list is empty, which leaves the resolve-undo record as the blob's sole user.
  const resolved = (content: string) =>
    build(archive => {
      const oid = Buffer.from(archive.object("blob", content), "hex");
      archive.index = indexFile(
        [],
        [["REUC", Buffer.concat([Buffer.from("a\x000\x00120000\x000\x00"), oid])]],
      );
    });
  const long = "x".repeat(4097);
  const escapes = "A symlink escapes the project root.";
  const rejectedCases: [code: string, message: string, archive: TestArchive][] = [
    [
      "UNSUPPORTED_LFS",
      "Git LFS pointer content requires explicit object hydration; this transfer cannot omit the content.",
      build(archive => archive.file("a", LFS_POINTER)),
    ],
    [
      "UNSUPPORTED_LFS",
      "Historical Git LFS pointer content is not yet supported.",
      history(["100644", "a", LFS_POINTER.slice(0, 42)]),
    ],
    ["UNSAFE_SYMLINK", escapes, history(["120000", "a", ".."])],
    ["UNSAFE_SYMLINK", "A historical symlink target is too large.", history(["120000", "a", long])],
    [
      "UNSAFE_SYMLINK",
      "Cyclic or excessively deep symlink chains are unsupported.",
      history(["120000", "a", "b"], ["120000", "b", "a"]),
    ],
    ["UNSAFE_SYMLINK", escapes, indexed("..", 0)],
    ["UNSAFE_SYMLINK", "An indexed symlink target is too large.", indexed(long, 2)],
    ["UNSAFE_SYMLINK", escapes, resolved("..")],
    ["UNSAFE_SYMLINK", "A resolve-undo symlink target is too large.", resolved(long)],
    [
      "UNSAFE_SYMLINK",
      "A symlink chain escapes the project root.",
      build(archive => {
        // Alone, x/up is harmless, since .. from x is the root. For y, the text x/up/.. looks like
        // x, but following the link first reaches the root and the final .. then leaves it. Links
        // therefore have to be resolved step by step.
        archive.file("x/up", "..", "120000");
        archive.file("y", "x/up/..", "120000");
      }),
    ],
    ["INVALID_OBJECT", OUTSIDE, build(archive => void archive.object("blob", "alone"))],
    [
      "INVALID_PATH",
      "A source path is not a safe relative UTF-8 path.",
      build(archive => {
        let tree = archive.tree([["100644", "file", archive.object("blob", "")]]);
        // Every directory name has 250 characters, and 17 levels give the file a path of 17 × 251
        // + 4 = 4271 characters. The full path is refused, not a single name.
        for (let depth = 0; depth < 17; depth++) tree = archive.tree([["40000", "d".repeat(250), tree]]);
        archive.ref("refs/tags/tree", tree);
      }),
    ],
  ];
  for (const [code, message, archive] of rejectedCases)
    await expect(validateRepositoryTransferV2(write(archive)), message).rejects.toMatchObject({
      code,
      message,
    });

  // Near misses of the pointer and symlink rules. The pointer text is accepted when padded to 4097
  // characters, and so is its first line followed by a space, while that line alone was refused
  // above.
  const accepted = [
    build(archive => archive.file("a", LFS_POINTER.padEnd(4097))),
    build(archive => archive.file("a", `${LFS_POINTER.slice(0, 42)} `)),
    // A symlink that is safe at only one depth is accepted unless a root tree also contains it elsewhere.
    build(archive => {
      // From d/up the target .. is the root itself. Directly in a root tree the same entry would
      // escape, so the result depends on the path by which the inner tree is reached.
      const inner = archive.tree([["120000", "up", archive.object("blob", "..")]]);
      archive.ref("refs/heads/x", archive.commit(archive.tree([["40000", "d", inner]])));
    }),
  ];
  for (const archive of accepted)
    await expect(validateRepositoryTransferV2(write(archive))).resolves.toBeDefined();
});

test("rejects entries that are not the archive's own regular files", async () => {
  const rejectedCases: [message: string, change: (path: string, manifest: DraftManifest) => void][] = [
    ["The archive contains unknown root entries.", path => writeFileSync(join(path, "README"), "")],
    ["A payload directory is missing.", path => rmSync(join(path, "files"), {recursive: true})],
    [
      "Payload parents must be real directories.",
      path => {
        // The contents stay readable at the same paths through the link, so the case tests the
        // kind of the entry rather than its data.
        renameSync(join(path, "files"), `${path}-files`);
        symlinkSync(`${path}-files`, join(path, "files"));
      },
    ],
    [
      "The archive contains undeclared or missing payload entries.",
      path => writeFileSync(join(path, "objects/more"), ""),
    ],
    [
      "The archive contains undeclared or missing payload entries.",
      path => mkdirSync(join(path, "files/more")),
    ],
    [
      "Archive payloads must be independent regular files.",
      path => linkSync(join(path, "manifest.json"), `${path}-link`),
    ],
    [
      "Archive payloads must be independent regular files.",
      (path, {files}) => {
        const payload = join(path, "files", String(files[0]?.sha256));
        renameSync(payload, `${path}-payload`);
        symlinkSync(`${path}-payload`, payload);
      },
    ],
    [GONE, path => rmSync(join(path, "index.bin"))],
    [GONE, path => rmSync(join(path, "manifest.json"))],
    ["The transfer directory is unavailable.", path => renameSync(path, `${path}-moved`)],
    [
      "The transfer root must be a real directory.",
      path => {
        renameSync(path, `${path}-moved`);
        symlinkSync(`${path}-moved`, path);
      },
    ],
  ];
  for (const [message, change] of rejectedCases) {
    const path = join(folder, String(++written));
    change(path, sample().write(path));
    const refused = {code: "INVALID_ARCHIVE", message};
    await expect(validateRepositoryTransferV2(path), message).rejects.toMatchObject(refused);
    // A trailing slash makes the system follow a final symlink. The second call checks that a
    // linked root is still refused in that form, with the same message.
    await expect(validateRepositoryTransferV2(`${path}/`), message).rejects.toMatchObject(refused);
  }
  await expect(validateRepositoryTransferV2("relative")).rejects.toMatchObject({
    code: "INVALID_ARCHIVE",
    message: "The transfer directory must be absolute.",
  });
});

test("enforces every count and size limit", async () => {
  const path = write(sample());
  const exceeded = (label: string) =>
    `${label} exceeds the explicit transfer limit; no partial transfer was accepted.`;
  // Values such as 2 for 3 files, 16 for 17 file bytes and 568 for 569 object bytes are one too
  // small, so they test the exact boundary.
  for (const [name, value, message] of [
    ["maxFiles", 2, exceeded("File count")],
    ["maxDirectories", 1, exceeded("Directory count")],
    ["maxObjects", 8, exceeded("Object count")],
    ["maxFileBytes", 6, exceeded("File size")],
    ["maxTotalFileBytes", 16, exceeded("Total file bytes")],
    ["maxObjectBytes", 6, exceeded("Object size")],
    ["maxTotalObjectBytes", 568, exceeded("Total object bytes")],
    ["maxManifestBytes", 100, exceeded("Archive entry size")],
    ["maxIndexBytes", 100, exceeded("Index bytes")],
  ] as const) {
    await expect(validateRepositoryTransferV2(path, {limits: {[name]: value}}), name).rejects.toMatchObject({
      code: "LIMIT_EXCEEDED",
      message,
    });
    // A limit must be a positive whole number and no larger than its default, so callers can lower
    // limits but not raise them.
    for (const limit of [0, 1.5, DEFAULT_LIMITS[name] + 1])
      await expect(validateRepositoryTransferV2(path, {limits: {[name]: limit}}), name).rejects.toMatchObject(
        {
          code: "INVALID_OPTIONS",
        },
      );
  }

  // 65 files reached through two folders exceed the budget of 32 entries for each of the four objects.
  const shared = createTestArchive();
  // Walking this archive visits 2 entries in the root and 65 in each folder, 132 in all, although
  // it stores just three objects. The budget is 32 × 5 = 160 for a limit of five objects and 32 ×
  // 4 = 128 for four. Reading the trees counts the shared one once, 67 entries, so it is the walk
  // that refuses.
  const blob = shared.object("blob", "");
  const names = Array.from({length: 65}, (_, index) => `f${String(index).padStart(2, "0")}`);
  const many = shared.tree(names.map(name => ["100644", name, blob]));
  shared.ref(
    "refs/tags/x",
    shared.tree([
      ["40000", "a", many],
      ["40000", "b", many],
    ]),
  );
  const wide = write(shared);
  await expect(validateRepositoryTransferV2(wide, {limits: {maxObjects: 5}})).resolves.toBeDefined();
  await expect(validateRepositoryTransferV2(wide, {limits: {maxObjects: 4}})).rejects.toMatchObject({
    code: "LIMIT_EXCEEDED",
    message: "Historical tree expansion exceeds the explicit validation limit.",
  });
});

test("rejects an archive that changes during validation", async () => {
  /** The abort signal is checked between any two file system calls. */
  const onAbortCheck = (act: (check: number) => void) => {
    // An own property on the signal hides the inherited getter. Each read counts up, starting at
    // 1, and runs act before validation goes on. It returns false, so nothing is cancelled.
    let check = 0;
    const {signal} = new AbortController();
    Object.defineProperty(signal, "aborted", {
      get() {
        act(++check);
        return false;
      },
    });
    return signal;
  };
  // An undisturbed run first counts the checks, leaving the total here. The moments tried below
  // assume that another sample goes through the same number.
  let checks = 0;
  const signal = onAbortCheck(check => {
    checks = check;
  });
  const {fileCount, objectCount} = await validateRepositoryTransferV2(write(sample()), {signal});
  // The final pass lists names and re-checks each entry in turn; a change after an entry's check cannot be detected.
  const last = checks - 2 * (fileCount + objectCount + 6);

  const changes: ((path: string, manifest: DraftManifest) => void)[] = [
    (path, {files}) => appendFileSync(join(path, "files", String(files[0]?.sha256)), "x"),
    path => writeFileSync(join(path, "manifest.json"), "{}"),
    path => writeFileSync(join(path, "more"), ""),
    path => {
      // Identical contents, different inodes.
      cpSync(join(path, "objects"), `${path}-objects`, {recursive: true});
      rmSync(join(path, "objects"), {recursive: true});
      symlinkSync(`${path}-objects`, join(path, "objects"));
    },
  ];
  // Every 11th check is tried, and each kind of change starts one later: 2, 13, 24 for the first
  // and 3, 14, 25 for the second. This spreads the moments without running a full validation for
  // every check.
  for (const [kind, change] of changes.entries())
    for (let moment = 2 + kind; moment <= last; moment += 11) {
      const path = join(folder, String(++written));
      const manifest = sample().write(path);
      const changing = onAbortCheck(check => {
        if (check === moment) change(path, manifest);
      });
      // The code depends on which check sees the change first, so the pattern allows three:
      // INCOMPLETE_TRANSFER, INVALID_ARCHIVE and INVALID_MANIFEST.
      await expect(
        validateRepositoryTransferV2(path, {signal: changing}),
        `${kind} ${moment}`,
      ).rejects.toMatchObject({
        code: expect.stringMatching(/^IN(?:COMPLETE_TRANSFER|VALID_ARCHIVE|VALID_MANIFEST)$/),
      });
    }
});

test("rejects when aborted", async () => {
  const stopped = {code: "ABORTED", message: "Repository transfer validation was cancelled."};
  const controller = new AbortController();
  const running = validateRepositoryTransferV2(write(sample()), {signal: controller.signal});
  // The abort comes while validation is pending, in the same turn that started it.
  controller.abort();
  await expect(running).rejects.toMatchObject(stopped);
  const {signal} = controller;
  // The directory does not exist, yet the error must be the cancellation: an already aborted
  // signal takes precedence over a failed lookup.
  await expect(validateRepositoryTransferV2(join(folder, "none"), {signal})).rejects.toMatchObject(stopped);
});
