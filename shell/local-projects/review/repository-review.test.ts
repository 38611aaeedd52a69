import {createHash} from "node:crypto";
import {
  appendFileSync,
  chmodSync,
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import {join} from "node:path";
import {afterAll, afterEach, expect, test, vi} from "vitest";
import {createGitWorkshop, type TestRepository} from "#shell/git/testing/repositories.ts";
import {
  assertRepositorySnapshot,
  captureRepositorySnapshot,
  listRepositoryFiles,
  runRepositoryGit,
} from "./repository-review.ts";

const workshop = createGitWorkshop();
afterAll(() => workshop.remove());
afterEach(() => vi.unstubAllEnvs());

const CHANGED = "This checkout or its Git state changed.";
const UNAVAILABLE = "This repository could not be reviewed safely.";
const sha256 = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");

/** Captures the contents and timestamps of every file in a Git directory. */
function stateOf(folder: string): string[] {
  return readdirSync(folder, {recursive: true, encoding: "utf8"})
    .sort()
    .map(name => {
      const path = join(folder, name);
      const {mode, size, mtimeMs, ctimeMs, ino} = lstatSync(path);
      const contents = lstatSync(path).isFile() ? readFileSync(path, "hex") : "";
      return [name, ino, mode, size, mtimeMs, ctimeMs, contents].join(" ");
    });
}

/** Puts a `git` wrapper on PATH that runs `script` before the real Git. */
function wrapGit(name: string, script: string): void {
  const folder = join(workshop.folder, name);
  const path = process.env.PATH;
  mkdirSync(folder);
  writeFileSync(join(folder, "git"), `#!/bin/sh\n${script}\nPATH='${path}' exec git "$@"\n`);
  chmodSync(join(folder, "git"), 0o755);
  vi.stubEnv("PATH", `${folder}:${path}`);
}

test("identifies a plain folder by its location on disk alone", async () => {
  const path = join(workshop.folder, "plain");
  mkdirSync(path);
  const {dev, ino} = lstatSync(path, {bigint: true});
  const selected = {path, dev: String(dev), ino: String(ino)};
  const snapshot = await captureRepositorySnapshot(path);
  expect(snapshot).toEqual({
    version: 1,
    kind: "folder",
    checkoutId: sha256({selected, git: null}),
    repositoryId: null,
    head: "none",
    branch: null,
    baseCommit: null,
    changes: null,
    comparison: null,
    status: null,
    indexMode: null,
    fingerprint: sha256({core: {selected, kind: "folder"}, status: null}),
  });
  writeFileSync(join(path, "new.txt"), "new");
  expect(await assertRepositorySnapshot(path, snapshot)).toEqual(snapshot);
  await expect(listRepositoryFiles(path, ["-z"])).rejects.toThrow(UNAVAILABLE);
});

test("counts every kind of change across the repository without modifying .git", async () => {
  const repository = workshop.repository("counted", {
    same: "same",
    edited: "old",
    removed: "",
    "run.sh": "run",
    "crlf.txt": "line\n",
    "src/becomes-folder": "",
    link: {link: "same"},
    "to.link": "",
    ".env": "A=1",
    "picture.PNG": "png",
    "nul.bin": "a\0b",
    "key.txt": `-----BEGIN RSA ${"PRIVATE KEY"}-----`,
    "large.txt": "x".repeat(600_000),
    "staged.txt": "old",
    both: "base",
  });
  repository.git("checkout", "--quiet", "-b", "side");
  repository.commit("side", {both: "theirs"});
  repository.git("checkout", "--quiet", "main");
  repository.commit("main", {both: "ours"});
  expect(() => repository.git("merge", "side")).toThrow();
  repository.write({"staged.txt": "new", "added.txt": "new"});
  repository.git("add", "staged.txt", "added.txt");
  repository.write({
    edited: "new",
    removed: null,
    "run.sh": {executable: "run"},
    "crlf.txt": "line\r\n",
    "src/becomes-folder": null,
    "src/becomes-folder/file": "",
    "to.link": {link: "same"},
    ".gitignore": "*.log\n",
    "ignored.log": "",
  });

  const before = stateOf(join(repository.path, ".git"));
  const whole = await captureRepositorySnapshot(repository.path);
  expect(whole).toMatchObject({
    kind: "git",
    head: "branch",
    branch: "main",
    baseCommit: repository.git("rev-parse", "HEAD"),
    changes: {staged: 2, unstaged: 6, untracked: 2, conflicted: 1, unchecked: 5},
    comparison: "raw-bytes",
    status: "limited",
    indexMode: "standard",
  });
  const part = await captureRepositorySnapshot(join(repository.path, "src"));
  expect(part.changes).toEqual(whole.changes);
  expect(part.repositoryId).toBe(whole.repositoryId);
  expect(part.checkoutId).not.toBe(whole.checkoutId);
  const listed = await runRepositoryGit(join(repository.path, "src"), "ls-files", ["-z", "--others"]);
  expect(listed.stdout.toString()).toBe("becomes-folder/file\0");
  expect(stateOf(join(repository.path, ".git"))).toEqual(before);
});

test("reports every state of HEAD and the index", async () => {
  const unborn = workshop.repository("unborn");
  unborn.write({a: "a", b: "b"});
  expect(await captureRepositorySnapshot(unborn.path)).toMatchObject({
    head: "unborn",
    branch: "main",
    baseCommit: null,
    changes: {staged: 0, untracked: 2},
    status: "complete",
  });
  unborn.git("add", "a");
  expect((await captureRepositorySnapshot(unborn.path)).changes).toMatchObject({staged: 1, untracked: 1});

  const wide = workshop.repository("wide", {a: "a", b: "b"}, "--object-format=sha256");
  wide.git("checkout", "--quiet", "--detach");
  wide.git("update-index", "--index-version=4");
  expect(await captureRepositorySnapshot(wide.path)).toMatchObject({
    head: "detached",
    branch: null,
    baseCommit: wide.git("rev-parse", "HEAD"),
    changes: {staged: 0, unstaged: 0, untracked: 0, unchecked: 0},
  });
  wide.write({".git/index": null});
  expect((await captureRepositorySnapshot(wide.path)).changes).toMatchObject({staged: 2, untracked: 2});

  const main = workshop.repository("main-tree", {a: "a"});
  main.git("worktree", "add", "--quiet", "../linked");
  const linked = await captureRepositorySnapshot(join(workshop.folder, "linked"));
  expect(linked).toMatchObject({branch: "linked", changes: {staged: 0, unstaged: 0}});
  expect(linked.repositoryId).toBe((await captureRepositorySnapshot(main.path)).repositoryId);
});

test("reviews a checkout whose changes cannot be counted, but not one that Git rejects", async () => {
  const split = workshop.repository("split", {a: "a", b: "b"});
  for (const name of ["a", "b"]) utimesSync(join(split.path, name), 1e9, 1e9);
  split.git("update-index", "--split-index");
  const before = stateOf(join(split.path, ".git"));
  const unknown = {changes: null, status: "unavailable"};
  expect(await captureRepositorySnapshot(split.path)).toMatchObject({...unknown, indexMode: "split"});
  await expect(runRepositoryGit(split.path, "ls-files", ["--stage"])).rejects.toThrow(UNAVAILABLE);
  expect(stateOf(join(split.path, ".git"))).toEqual(before);

  const large = workshop.repository("large", {a: "a", b: "b", c: "c"});
  expect(await captureRepositorySnapshot(large.path, {entries: 2})).toMatchObject(unknown);
  expect(await captureRepositorySnapshot(large.path, {totalBytes: 2})).toMatchObject({
    changes: {unchecked: 1},
  });

  const index = join(large.path, ".git/index");
  writeFileSync(index, Buffer.concat([readFileSync(index).subarray(0, -20), Buffer.alloc(20)]));
  const bare = workshop.repository("bare.git", undefined, "--bare");
  const foreign = workshop.repository("foreign", {a: "a"});
  appendFileSync(join(foreign.path, ".git/config"), "[core]\n\trepositoryformatversion = 9\n");
  for (const path of [large.path, bare.path, foreign.path, join(workshop.folder, "absent"), "relative"])
    await expect(captureRepositorySnapshot(path), path).rejects.toMatchObject({code: "REVIEW_UNAVAILABLE"});
});

test("a snapshot stays valid until the files, the index or HEAD change", async () => {
  const repository = workshop.repository("held", {a: "a", b: "b"});
  const changes: Record<string, (repository: TestRepository) => void> = {
    edit: ({write}) => write({a: "edited"}),
    "new file": ({write}) => write({c: "c"}),
    staging: ({git}) => void git("add", "a"),
    commit: ({git}) => void git("commit", "--quiet", "-m", "a"),
    branch: ({git}) => void git("checkout", "--quiet", "-b", "other"),
  };
  for (const [name, change] of Object.entries(changes)) {
    const snapshot = await captureRepositorySnapshot(repository.path);
    expect(await assertRepositorySnapshot(repository.path, snapshot)).toEqual(snapshot);
    change(repository);
    await expect(assertRepositorySnapshot(repository.path, snapshot), name).rejects.toThrow(CHANGED);
  }
  for (const expected of [null, {}, {version: 2, fingerprint: ""}])
    await expect(
      Reflect.apply(assertRepositorySnapshot, undefined, [repository.path, expected]),
    ).rejects.toThrow(CHANGED);
});

test("rejects a checkout that changes during the review", async () => {
  const repository = workshop.repository("racing", {a: "a", b: "b"});
  const {path} = repository;
  wrapGit("racing-git", `case "$*" in *ls-tree*) echo >>'${path}/.git/HEAD';; esac`);
  await expect(captureRepositorySnapshot(path)).rejects.toThrow(CHANGED);
  vi.unstubAllEnvs();
  wrapGit("staging-git", `case "$*" in *ls-files*) touch '${path}/.git/index';; esac`);
  await expect(listRepositoryFiles(path, ["-z", "--cached"])).rejects.toThrow(CHANGED);
});

test("repository config and environment variables cannot run commands or redirect Git", async () => {
  const repository = workshop.repository("configured", {".gitattributes": "* filter=evil", a: "a"});
  const proof = join(workshop.folder, "ran");
  const touch = `touch '${proof}'`;
  const filter = `${touch}; cat`;
  const settings = {
    "core.fsmonitor": filter,
    "core.pager": filter,
    "filter.evil.clean": filter,
    "filter.evil.process": filter,
    "diff.external": filter,
  };
  for (const [name, value] of Object.entries(settings)) repository.git("config", name, value);
  repository.write({a: "b"});
  vi.stubEnv("GIT_INDEX_FILE", join(workshop.folder, "elsewhere"));
  vi.stubEnv("Git_Dir", join(workshop.folder, "elsewhere"));
  const {changes} = await captureRepositorySnapshot(repository.path);
  expect(changes).toMatchObject({staged: 0, unstaged: 1});

  wrapGit("counting-git", touch);
  const refused = [["status"], ["diff-files"], ["ls-files", "--modified"], ["ls-files", "a"]] as const;
  for (const [command, ...args] of refused)
    await expect(runRepositoryGit(repository.path, command, args), command).rejects.toThrow(UNAVAILABLE);
  expect(existsSync(proof)).toBe(false);
});
