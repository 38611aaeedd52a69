import {appendFileSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {afterAll, expect, test} from "vitest";
import {gitMarker, hasGitMarker} from "./git-marker.ts";
import {isLfsPointer, stableBytes} from "./metadata-reads.ts";
import {layoutFor, readConfig} from "./repository-layout.ts";
import {createGitWorkshop} from "./testing/repositories.ts";

const workshop = createGitWorkshop();
afterAll(() => workshop.remove());

test("finds a linked worktree's Git folder, common folder and configuration", async () => {
  const main = workshop.repository("main", {a: "1"});
  const linked = join(workshop.folder, "linked");
  main.git("worktree", "add", "--quiet", linked);

  expect(await layoutFor(main.path)).toMatchObject({
    gitDir: join(main.path, ".git"),
    commonDir: join(main.path, ".git"),
    objects: join(main.path, ".git/objects"),
    markerSha256: null,
    commonSha256: null,
  });
  const layout = await layoutFor(linked);
  expect(layout).toMatchObject({
    root: linked,
    gitDir: join(main.path, ".git/worktrees/linked"),
    commonDir: join(main.path, ".git"),
    markerSha256: expect.stringMatching(/^[0-9a-f]{64}$/),
    commonSha256: expect.stringMatching(/^[0-9a-f]{64}$/),
  });
  writeFileSync(join(linked, ".git"), `gitdir: ../main/.git/worktrees/linked\r\n`);
  expect((await layoutFor(linked)).gitDir).toBe(layout.gitDir);
  expect(await readConfig(layout, workshop.home, undefined)).toMatchObject({format: "sha1"});

  writeFileSync(join(layout.gitDir, "shallow"), "");
  await layoutFor(linked);
  writeFileSync(join(layout.gitDir, "shallow"), "x");
  await expect(layoutFor(linked)).rejects.toMatchObject({code: "UNSUPPORTED_SHALLOW"});
});

test("rejects a folder without its own complete history", async () => {
  const {path} = workshop.repository("layouts");
  const git = join(path, ".git");
  const refusal = async (code: string) => await expect(layoutFor(path)).rejects.toMatchObject({code});

  for (const file of ["alternates", "http-alternates"]) {
    writeFileSync(join(git, "objects/info", file), "/elsewhere\n");
    await refusal("UNSUPPORTED_ALTERNATES");
    writeFileSync(join(git, "objects/info", file), "");
  }
  await layoutFor(path);
  for (const [text, code] of [
    ["", "INVALID_GIT_METADATA"],
    [".\n.", "INVALID_GIT_METADATA"],
    ["HEAD", "INVALID_SOURCE"],
    ["missing", "ENOENT"],
  ] as const) {
    writeFileSync(join(git, "commondir"), text);
    await refusal(code);
  }
  writeFileSync(join(git, "commondir"), ". \n\n");
  await layoutFor(path);
  rmSync(join(git, "commondir"));
  renameSync(join(git, "objects"), join(path, "store"));
  symlinkSync("../store", join(git, "objects"));
  await refusal("UNSUPPORTED_ALTERNATES");

  renameSync(git, join(path, "moved"));
  await refusal("NOT_GIT_REPOSITORY");
  symlinkSync("moved", git);
  await refusal("UNSUPPORTED_METADATA");
  rmSync(git);
  for (const text of ["gitdir:moved", "gitdir: moved\n\n", "gitdir: mo\0ved", " gitdir: moved"]) {
    writeFileSync(git, text);
    await refusal("INVALID_GIT_METADATA");
  }
  writeFileSync(git, Uint8Array.from([...Buffer.from("gitdir: "), 0xff]));
  await refusal("UNSUPPORTED_ENCODING");
});

test("rejects settings that make the history incomplete or unreadable", async () => {
  const {path} = workshop.repository("settings");
  const layout = await layoutFor(path);
  const config = join(path, ".git/config");
  const read = (text: string) => {
    writeFileSync(config, text);
    return readConfig(layout, workshop.home, undefined);
  };

  for (const [text, code] of [
    ["[extensions]\n\tobjectFormat = sha3", "UNSUPPORTED_OBJECT_FORMAT"],
    ["[extensions]\n\trefStorage = reftable", "UNSUPPORTED_REF_STORAGE"],
    ["[extensions]\n\tpartialClone = origin", "UNSUPPORTED_PARTIAL_CLONE"],
    ['[remote "a b"]\n\tpromisor = true', "UNSUPPORTED_PARTIAL_CLONE"],
    ['[remote "origin"]\n\tpromisor', "UNSUPPORTED_PARTIAL_CLONE"],
    ["[include]\n\tpath = other", "UNSUPPORTED_CONFIG_INCLUDE"],
    ['[includeIf "gitdir:~/my work/"]\n\tpath = other', "UNSUPPORTED_CONFIG_INCLUDE"],
    ["[broken", "GIT_READ_FAILED"],
  ] as const)
    await expect(read(text), text).rejects.toMatchObject({code});
  expect(
    await read(
      '[extensions]\n\tobjectFormat = sha256\n\trefStorage = files\n[remote "o"]\n\tpromisor = False',
    ),
  ).toMatchObject({format: "sha256", worktreeConfigSha256: null});

  writeFileSync(join(path, ".git/config.worktree"), '[ includeIf "onbranch:x"]\n\tpath = y');
  await expect(read("")).rejects.toMatchObject({
    message: "This worktree has unsupported external repository configuration.",
  });
  const aborted = AbortSignal.abort();
  await expect(readConfig(layout, workshop.home, aborted)).rejects.toMatchObject({code: "ABORTED"});
});

test("stableBytes reads only unchanged regular files within the size limit", async () => {
  const file = join(workshop.folder, "metadata");
  const large = Buffer.alloc(200_000, "x");
  writeFileSync(file, large);
  expect((await stableBytes(file, 200_000)).equals(large)).toBe(true);
  await expect(stableBytes(file, 199_999)).rejects.toMatchObject({code: "LIMIT_EXCEEDED"});
  expect(await stableBytes(join(workshop.folder, "none"), 1, true)).toBe(null);
  symlinkSync(file, join(workshop.folder, "metadata-link"));
  await expect(stableBytes(join(workshop.folder, "metadata-link"), 200_000)).rejects.toMatchObject({
    code: "UNSUPPORTED_METADATA",
  });
  let turn: NodeJS.Immediate;
  const write = () => {
    appendFileSync(file, "x");
    turn = setImmediate(write);
  };
  write();
  await expect(stableBytes(file, 2 ** 30).finally(() => clearImmediate(turn))).rejects.toMatchObject({
    code: "SOURCE_CHANGED",
  });
});

test("recognises an LFS pointer by its first line", () => {
  const line = "version https://git-lfs.github.com/spec/v1";
  expect(isLfsPointer(Buffer.from(`${line}\r\noid`))).toBe(true);
  expect(isLfsPointer(Buffer.from(line))).toBe(false);
  expect(isLfsPointer(Buffer.from(`${line}\n`.padEnd(4097)))).toBe(false);
});

test("finds markers in ancestors; only gitMarker recognises bare repositories", async () => {
  const bare = workshop.repository("bare", undefined, "--bare").path;
  const checkout = workshop.repository("marked").path;
  // Git ignores an empty `.git` folder.
  mkdirSync(join(checkout, "deep/er/.git"), {recursive: true});
  mkdirSync(join(bare, "hooks/x"), {recursive: true});

  expect(await gitMarker(join(checkout, "deep/er"))).toEqual({path: join(checkout, ".git"), root: checkout});
  expect(await gitMarker(join(bare, "hooks/x"))).toEqual({path: bare});
  expect(await gitMarker(workshop.home)).toBe(undefined);
  expect(await hasGitMarker(join(checkout, "deep/er"))).toBe(true);
  expect(await hasGitMarker(join(bare, "hooks"))).toBe(false);
});
