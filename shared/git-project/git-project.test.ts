/*
 * Exercises project snapshots end to end: bundles are written, imported and turned into folders,
 * mostly by a real Git process. Each test gets its own canonical scratch folder, whose inner
 * temporary directory is passed in the options and must be empty again afterwards. Failures are
 * provoked from outside the code, by shell scripts that replace Git and by a mocked `openSync`
 * that changes folders in the middle of an import. The refusals are matched by code, message or
 * both, so changing either in the implementation can break these tests.
 */
import {execFileSync} from "node:child_process";
import {
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  openSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import {tmpdir} from "node:os";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {blobSplitter} from "./bundle-import.ts";
import type {GitProjectEntry} from "./bundle-writer.ts";
import {createGitProjectBundle, importGitProjectBundle, materializeGitProjectBundle} from "./git-project.ts";
import {blob, bundleOfTree, idOf, tree} from "./testing/bundles.ts";
import type {GitProjectOptions} from "./transfer-settings.ts";

// The mock calls the real `openSync` by default, so the other tests are unaffected. The symlink
// test replaces its implementation to act at the exact moment a destination file is opened.
vi.mock(import("node:fs"), async original => {
  const actual = await original();
  return {...actual, openSync: vi.fn(actual.openSync)};
});

let folder: string;
let options: GitProjectOptions;
beforeEach(() => {
  // The real path is needed because materializing refuses a parent that is reached through a
  // symlink, and on some systems the temporary directory is itself one.
  folder = realpathSync(mkdtempSync(join(tmpdir(), "lumora-snapshots-")));
  const tempDirectory = join(folder, "temporary");
  mkdirSync(tempDirectory);
  options = {tempDirectory};
});
afterEach(() => {
  // No temporary files may outlive an operation, however it ended.
  expect(readdirSync(join(folder, "temporary"))).toEqual([]);
  rmSync(folder, {recursive: true, force: true});
});

/**
 * The contents default to the path, so files made with a path alone differ from each other and
 * therefore have different blob ids.
 */
const entry = (path: string, text = path, mode: GitProjectEntry["mode"] = "100644"): GitProjectEntry => ({
  path,
  mode,
  bytes: Buffer.from(text),
});
/**
 * The list is deliberately out of path order. Two files share their contents and so a blob id, one
 * is empty with a name containing a quote and a non-ASCII letter, and one is executable.
 */
const project = [
  entry("src/b.ts", "same"),
  entry("a.txt", "same"),
  entry('quo"te \u00e9.txt', ""),
  entry("run.sh", "#!/bin/sh\n", "100755"),
];
const REAL_GIT = "/usr/bin/git";
/** Writes a script to run instead of Git. */
const program = (text: string) => {
  // There is one script per test folder, so a second call overwrites the first. A script must no
  // longer be needed when the next one is written.
  const path = join(folder, "git");
  writeFileSync(path, `#!/bin/sh\n${text}\n`);
  chmodSync(path, 0o755);
  return path;
};
const git = (cwd: string, ...args: readonly string[]) =>
  execFileSync(REAL_GIT, args, {cwd, encoding: "utf8"}).trim();

test("snapshots are independent of file order and round-trip unchanged", async () => {
  const written = await createGitProjectBundle(project, options);
  // Fixed ids pin the snapshot format: any change to the commit's metadata, the modes or the tree
  // layout changes them. The total is 4 + 4 + 0 + 10 = 18 bytes, with the shared contents counted
  // once for each file.
  expect(written).toMatchObject({
    commit: "767a10ac38d9f1ca4299dcf7b30a3d7272ca763d",
    tree: "32dec64810e1cfae81099b8c10c0d003ee3c6943",
    totalBytes: 18,
  });
  // This compares the whole result, including the bundle's bytes, so the output may depend on
  // neither the input order nor the time of writing.
  expect(await createGitProjectBundle(project.toReversed(), options)).toEqual(written);
  const imported = await importGitProjectBundle(written.bundle, options);
  expect(imported).toMatchObject({commit: written.commit, tree: written.tree, digest: written.digest});
  expect(imported.files.map(({bytes: _, ...file}) => file)).toEqual(written.files);
  expect(imported.files.map(({path, bytes}) => [path, bytes.toString()])).toEqual([
    ["a.txt", "same"],
    ['quo"te \u00e9.txt', ""],
    ["run.sh", "#!/bin/sh\n"],
    ["src/b.ts", "same"],
  ]);

  const empty = await createGitProjectBundle([], options);
  // The tree id is Git's well-known id of the empty tree under SHA-1. A project without files
  // still gets a commit and a bundle that can be imported.
  expect(empty).toMatchObject({
    commit: "85e2a33c46e9399e03a1b95287f5badce8313e6e",
    tree: "4b825dc642cb6eb9a060e54bf8d69288fbee4904",
    totalBytes: 0,
    files: [],
  });
  expect((await importGitProjectBundle(empty.bundle, options)).files).toEqual([]);
});

test("rejects invalid entries while writing a snapshot", async () => {
  // Calling through `Reflect.apply` lets the table pass values that the parameter types would
  // reject.
  const write = (entries: unknown, more: object = {}) =>
    Reflect.apply(createGitProjectBundle, undefined, [entries, {...options, ...more}]);
  // The limits sit just below what `project` needs: 3 for its four files, 9 for the 10-byte script
  // and 17 for the total of 18. Other rows show that zero, raised and unknown limits are refused
  // rather than clamped or ignored.
  const refusals: readonly (readonly [unknown, object, string, string])[] = [
    [undefined, {}, "invalid-entry", "Project files must be iterable."],
    [[{...entry("a"), mode: "120000"}], {}, "invalid-entry", "Only regular project files are supported."],
    [[{...entry("a"), bytes: "text"}], {}, "invalid-entry", "Only regular project files are supported."],
    [[null], {}, "invalid-entry", "Only regular project files are supported."],
    [[entry("a"), entry("A")], {}, "path-conflict", "Project file paths conflict on supported filesystems."],
    [project, {limits: {files: 3}}, "entry-limit", "The project contains too many files."],
    [project, {limits: {fileBytes: 9}}, "size-limit", "Project file data exceeds the transfer limit."],
    [project, {limits: {totalBytes: 17}}, "size-limit", "Project file data exceeds the transfer limit."],
    [project, {limits: {bundleBytes: 99}}, "bundle-limit", "The Git project bundle is too large."],
    [project, {limits: {files: 0}}, "invalid-options", "Project limits may only be reduced."],
    [project, {limits: {fileBytes: 2 ** 25 + 1}}, "invalid-options", "Project limits may only be reduced."],
    [project, {limits: {names: 1}}, "invalid-options", "Project limits may only be reduced."],
    [project, {timeoutMs: 120_001}, "invalid-options", "Invalid project transfer options."],
    [project, {gitPath: "git"}, "invalid-options", "Invalid project transfer options."],
    [project, {signal: AbortSignal.abort()}, "aborted", "Project transfer was cancelled."],
  ];
  for (const [entries, more, code, message] of refusals)
    await expect(write(entries, more), message).rejects.toMatchObject({code, message});

  // The source fails after its first entry with an error that contains a local path. The expected
  // message is the generic one, so the path must not reach the caller.
  const broken = (async function* () {
    yield entry("a");
    throw new Error(`${folder} is gone`);
  })();
  await expect(write(broken)).rejects.toMatchObject({
    code: "git-failed",
    message: "Git could not read project data.",
  });
});

test("fails the operation and kills the process group when Git fails, floods its output or hangs", async () => {
  // These two halves wrap a shell `case`: a command whose arguments mention fast-import runs the
  // text between them, and other commands go to the real Git. Setup such as `init` therefore
  // succeeds before the process hangs.
  const onFastImport = `case "$*" in *fast-import*)`;
  const real = `esac; exec ${REAL_GIT} "$@"`;
  const run = (text: string, more: GitProjectOptions = {}) =>
    createGitProjectBundle(project, {...options, gitPath: program(text), ...more});
  // The first path does not exist, and the second treats a device as a folder. Both prevent the
  // process from starting, which is reported differently from a Git that runs and fails.
  for (const gitPath of ["/absent/git", "/dev/null/git"])
    await expect(run("", {gitPath}), gitPath).rejects.toMatchObject({code: "git-unavailable"});
  await expect(run("exit 1")).rejects.toThrow("Git rejected the project transfer.");
  // The 70,000 bytes exceed both the 4,096 allowed for quiet commands and the 65,536 allowed for
  // diagnostics. The long sleep means the script does not exit by itself, so the test finishes in
  // time only if the process is killed.
  const flood = "head -c 70000 /dev/zero; sleep 60";
  await expect(run(flood)).rejects.toThrow("Git returned too much project data.");
  await expect(run(`(${flood}) >&2`)).rejects.toThrow("Git returned too much diagnostic data.");

  // The background child holds stdout open, so the operation only ends once it is killed too.
  const hanging = `${onFastImport} sleep 60 & wait;; ${real}`;
  await expect(run(hanging, {timeoutMs: 300})).rejects.toMatchObject({code: "timeout"});
  const cancel = new AbortController();
  // The abort happens when the consumer asks for more after the first entry, so cancellation
  // arrives while the project is still being read and not before the operation starts.
  const entries = (function* () {
    yield entry("a");
    cancel.abort();
  })();
  const cancelled = {...options, gitPath: program(hanging), signal: cancel.signal};
  await expect(createGitProjectBundle(entries, cancelled)).rejects.toMatchObject({code: "aborted"});
});

test("verifies a well-formed bundle with Git's own checks and the files' object ids", async () => {
  const [a, b] = [blob("a"), blob("b")];
  // Git requires tree entries to be sorted by name. With `b` before `a` the ids and the bundle are
  // still consistent, so the refusal has to come from Git itself.
  const unordered = bundleOfTree(tree(["100644", "b", b], ["100644", "a", a]), a, b);
  const destination = join(folder, "project");
  await expect(materializeGitProjectBundle(unordered, destination, options)).rejects.toMatchObject({
    code: "git-failed",
    message: "Git rejected the project transfer.",
  });
  // The destination folder is created after the import has succeeded, so a refused bundle leaves
  // no trace there.
  expect(existsSync(destination)).toBe(false);

  const {bundle} = await createGitProjectBundle(project, options);
  // Each key is a `sed` edit applied to what `cat-file` prints, which is a header of id, type and
  // size, then the contents and a newline. Turning `same` into `sane` keeps the length, so the
  // hash must catch it, while `same!` puts a byte where the closing newline belongs. Appending
  // zeros turns a size of 4 into 40000000000.
  const messages = {
    "s/^same/sane/": "Git blob integrity check failed.",
    "s/ blob / tree /": "Git blob metadata changed.",
    "s/^same/same!/": "Invalid Git blob framing.",
    "s/ blob .*/&0000000000/": "Git blob metadata changed.",
    $d: "Git did not return all project files.",
    [`1s/.*/${"x".repeat(129)}/;2,$d`]: "Unexpected Git blob output.",
  };
  for (const [edit, message] of Object.entries(messages)) {
    // The pipeline ends with the exit status of `sed`, so the command appears to succeed and the
    // altered output alone has to cause the refusal.
    const gitPath = program(
      `case "$*" in *cat-file*) ${REAL_GIT} "$@" | sed '${edit}';; *) exec ${REAL_GIT} "$@";; esac`,
    );
    const refused = importGitProjectBundle(bundle, {...options, gitPath});
    await expect(refused, edit).rejects.toMatchObject({code: "invalid-object", message});
  }
});

test("reassembles files from chunks of any size", () => {
  // Contents made of newlines, or of nothing, look like the separators between records. The
  // splitter must therefore go by the declared size: the first record announces 5 bytes, then has
  // `line` with its newline, then the closing newline.
  const files = ["line\n", "", "\n"].map((text, index) => ({
    path: `${index}`,
    mode: "100644" as const,
    size: text.length,
    oid: idOf(blob(text)),
    text,
  }));
  const output = Buffer.from(files.map(({oid, size, text}) => `${oid} blob ${size}\n${text}\n`).join(""));
  // A step of 1 splits every header and file, 7 cuts at arbitrary places, and 1000 delivers all
  // three records in a single chunk.
  for (const step of [1, 7, 1000]) {
    const blobs = blobSplitter(files);
    for (let start = 0; start < output.length; start += step)
      blobs.read(output.subarray(start, start + step));
    expect(blobs.contents().map(String)).toEqual(files.map(({text}) => text));
  }
});

test("materializes all files, with a repository at the snapshot's commit", async () => {
  const written = await createGitProjectBundle(project, options);
  const destination = join(folder, "project");
  // Under this mask a file opened with mode 644 would end up as 600, so the modes expected below
  // prove that they are set explicitly. The mask applies to the whole process and is restored even
  // when the call fails.
  const mask = process.umask(0o077);
  const created = await materializeGitProjectBundle(written.bundle, destination, options).finally(() =>
    process.umask(mask),
  );
  expect(created).toEqual({
    commit: written.commit,
    tree: written.tree,
    digest: written.digest,
    totalBytes: written.totalBytes,
    files: written.files,
  });
  const modeOf = (name: string) => (lstatSync(join(destination, name)).mode & 0o777).toString(8);
  expect(["", "src", "a.txt", "run.sh"].map(modeOf)).toEqual(["700", "700", "644", "755"]);
  expect(readFileSync(join(destination, "src/b.ts"), "utf8")).toBe("same");
  expect(git(destination, "symbolic-ref", "HEAD")).toBe("refs/heads/lumora-import");
  expect(git(destination, "rev-parse", "HEAD")).toBe(written.commit);
  // An empty status means that the index, the commit and the written files agree, although no
  // checkout ever ran.
  expect(git(destination, "status", "--porcelain")).toBe("");
  expect(git(destination, "config", "core.hooksPath")).toBe(".git/disabled-hooks");

  const empty = join(folder, "empty");
  await materializeGitProjectBundle((await createGitProjectBundle([], options)).bundle, empty, options);
  expect(readdirSync(empty)).toEqual([".git"]);
});

test("materializes only into a new folder under a real directory", async () => {
  const {bundle} = await createGitProjectBundle(project, options);
  symlinkSync(folder, join(folder, "link"));
  symlinkSync("/absent", join(folder, "dangling"));
  const absolute = "Choose a new absolute project directory.";
  // The trailing slash and the `..` are refused because resolving them gives a different string.
  // The dangling link counts as present even though its target is absent.
  const refusals = {
    relative: absolute,
    [`${folder}/a/`]: absolute,
    [`${folder}/../a`]: absolute,
    [join(folder, "link/a")]: "The destination parent must be a canonical owned directory.",
    [join(folder, "dangling")]: "Project materialization requires an absent destination.",
    [join(folder, "temporary")]: "Project materialization requires an absent destination.",
  };
  for (const [destination, message] of Object.entries(refusals))
    await expect(materializeGitProjectBundle(bundle, destination, options), destination).rejects.toThrow(
      message,
    );

  const destination = join(folder, "project");
  // The script creates the destination while Git runs, after the early check for absence has
  // passed. Creating the folder then fails, and the other process's contents must survive.
  const gitPath = program(`mkdir -p '${destination}/theirs'; exec ${REAL_GIT} "$@"`);
  await expect(materializeGitProjectBundle(bundle, destination, {...options, gitPath})).rejects.toThrow(
    "The project destination already exists.",
  );
  expect(readdirSync(destination)).toEqual(["theirs"]);
});

test("writes nothing outside the destination when a folder is swapped for a symlink", async () => {
  const {bundle} = await createGitProjectBundle([entry("a"), entry("sub/b"), entry("sub/c")], options);
  const outside = join(folder, "outside");
  const destination = join(folder, "project");
  // The original folder stays available under a new name, while its old path now leads outside the
  // destination.
  const swap = (path: string) => {
    renameSync(path, `${path}-moved`);
    symlinkSync(outside, path);
  };
  const actual = await vi.importActual<typeof import("node:fs")>("node:fs");
  const left = join(folder, "project-moved");
  // Each row gives the file whose opening triggers the swap, the folder to swap, and where to look
  // for leftovers. Swapping `sub` leaves both the link and the moved folder, since neither can be
  // proven to be ours, but `a` is still removed. In the last row the destination itself moves away
  // before it holds any file.
  for (const [name, swapped, kept, remains] of [
    ["sub/b", join(destination, "sub"), destination, ["sub", "sub-moved"]],
    ["sub/c", join(destination, "sub"), destination, ["sub", "sub-moved"]],
    ["a", destination, left, []],
  ] as const) {
    mkdirSync(outside);
    writeFileSync(join(outside, "theirs"), "theirs");
    vi.mocked(openSync).mockImplementation((path, ...rest) => {
      // The ancestors have already been checked when the file is opened, so swapping here hits the
      // gap between check and use. Calling the mocked `openSync` instead of the actual one would
      // recurse.
      if (path === join(destination, name)) swap(swapped);
      return actual.openSync(path, ...rest);
    });
    await expect(materializeGitProjectBundle(bundle, destination, options), name).rejects.toMatchObject({
      code: "destination-changed",
      message: "The project destination changed during import.",
    });
    // An empty file may be created before the swap is detected, but no contents may be written to it.
    for (const found of readdirSync(outside))
      expect(readFileSync(join(outside, found), "utf8")).toBe(found === "theirs" ? "theirs" : "");
    expect(readdirSync(kept), name).toEqual(remains);
    for (const path of [outside, destination, left]) rmSync(path, {recursive: true, force: true});
  }
});
