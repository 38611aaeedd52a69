import {execFileSync, spawn, spawnSync} from "node:child_process";
import {once} from "node:events";
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  renameSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import {createFullProjectExport, type FullExportProgress, sourceFingerprint} from "./complete-export.ts";
import type {ProjectExportOptions} from "./export-session.ts";
import {exportProject} from "./project-export.ts";
import {folderState, setUpCopyLab, verifyCopy} from "./testing/copies.ts";

const lab = setUpCopyLab();

const KEPT_CHANGING = "The project kept changing while it was copied. Try again when it's idle.";

test("retries the export until the source stops changing", async () => {
  const repository = lab.repository("moving", {a: "1"});
  const progress: FullExportProgress[] = [];
  const copy = await lab.copyOf(repository.path, {
    onProgress: report => progress.push(report),
    testHooks: {
      beforeFinalCheck(attempt) {
        if (attempt === 1) repository.commit("Meanwhile", {b: "2"});
        if (attempt === 2) repository.write({c: "3"});
        if (attempt === 3) repository.git("update-ref", "refs/codex/turn-diffs/checkpoints/x", "HEAD");
      },
    },
  });
  expect(copy).toMatchObject({attempts: 3, files: {a: "1", b: "2", c: "3"}, manifest: {commitCount: 2}});
  const bytes = progress.map(report => report.completedBytes);
  expect(bytes).toEqual(bytes.toSorted((a, b) => a - b));
  expect(progress.every(report => report.totalBytes >= report.completedBytes)).toBe(true);
});

test("a source that never stops changing fails after the last attempt", async () => {
  const repository = lab.repository("restless", {a: "1"});
  let writes = 0;
  const testHooks = {beforeFinalCheck: () => repository.write({[`new-${++writes}`]: ""})};
  const refusal = await lab.refusalOf(repository.path, {testHooks});
  expect(refusal).toMatchObject({code: "SOURCE_CHANGED", message: KEPT_CHANGING, retryable: true});
  expect(refusal).not.toHaveProperty("path");
  expect(writes).toBe(3);
  await lab.refusalOf(repository.path, {testHooks, attempts: 1});
  expect(writes).toBe(4);
});

test("retries a file that changes during the read, and names it if it keeps changing", async () => {
  const {path, write} = lab.repository("busy", {});
  write({"busy.log": "", calm: "x"});
  truncateSync(join(path, "busy.log"), 40 * 1024 * 1024);
  const refusal = await lab.refusalOf(path, {
    attempts: 1,
    // Progress is reported in the middle of reading a large file.
    onProgress: ({completedBytes}) => completedBytes > 0 && appendFileSync(join(path, "busy.log"), "x"),
  });
  expect(refusal).toMatchObject({
    code: "SOURCE_CHANGED",
    path: "busy.log",
    message:
      "busy.log kept changing while it was copied. Stop whatever writes it, or add it to .gitignore, then try again.",
  });
  write({"busy.log": null});

  let reads = 0;
  const swapped = await lab.refusalOf(path, {
    attempts: 1,
    testHooks: {
      beforeReadFile(name) {
        if (name !== "calm") return;
        // Keep the old file, or the file system would reuse its inode number.
        renameSync(join(path, "calm"), join(lab.folder, `calm-${++reads}`));
        writeFileSync(join(path, "calm"), "y");
      },
    },
  });
  expect(swapped).toMatchObject({code: "SOURCE_CHANGED", path: "calm"});
  expect(reads).toBe(4);

  let late = 0;
  const copy = await lab.copyOf(path, {
    testHooks: {
      beforeReadFile(name) {
        if (name === "calm" && late++ === 0) appendFileSync(join(path, "calm"), "+");
      },
    },
  });
  expect(copy.files.calm).toBe("y+");
});

test("retries if a text file is deleted after its line endings were converted", async () => {
  const {path, write} = lab.repository("deleted-text", {});
  write({".gitattributes": "*.bat text\n", "a.bat": "a\r\n", "b.txt": "b"});
  const beforeReadFile = (name: string) => name === "b.txt" && write({"a.bat": null});
  const copy = await lab.copyOf(path, {testHooks: {beforeReadFile}});
  expect(copy).toMatchObject({attempts: 2, files: {"b.txt": "b"}});
});

test("the fingerprint tracks commits, the index and file names, but not contents or uncarried refs", async () => {
  const {path, git, write, commit} = lab.repository("fingerprint", {a: "1", b: "1"});
  let last = await sourceFingerprint(path);
  const changes = async (action: () => unknown) => {
    action();
    const now = await sourceFingerprint(path);
    const changed = now !== last;
    last = now;
    return changed;
  };
  expect(await changes(() => write({a: "2"}))).toBe(false);
  expect(await changes(() => [write({b: "1"}), git("status")])).toBe(false);
  expect(await changes(() => git("update-ref", "refs/codex/turn-diffs/checkpoints/1", "HEAD"))).toBe(false);
  expect(await changes(() => git("update-ref", "refs/stash", "HEAD"))).toBe(false);
  expect(await changes(() => git("add", "a"))).toBe(true);
  expect(await changes(() => write({new: ""}))).toBe(true);
  expect(await changes(() => git("branch", "side"))).toBe(true);
  expect(await changes(() => commit("Next"))).toBe(true);
  expect(await changes(() => git("checkout", "--quiet", "--detach"))).toBe(true);
  expect(await changes(() => git("worktree", "add", "--quiet", "--detach", `${path}-other`))).toBe(true);
  await expect(sourceFingerprint("relative")).rejects.toMatchObject({code: "INVALID_REQUEST"});
});

test.for<[string, (abort: () => void) => Partial<ProjectExportOptions>]>([
  [
    "before the start",
    abort => {
      abort();
      return {};
    },
  ],
  ["while reading", abort => ({testHooks: {beforeReadFile: abort}})],
  ["while packing", abort => ({onProgress: ({stage}) => stage === "packing" && abort()})],
  ["before the final check", abort => ({testHooks: {beforeFinalCheck: abort}})],
])("cancelling %s ends the export and cleans up", async ([when, abortAt]) => {
  const {path, write} = lab.repository(`cancelled ${when}`, {a: "1"});
  write({b: "2"});
  const before = folderState(path);
  const controller = new AbortController();
  const options = abortAt(() => controller.abort());
  const refusal = await lab.refusalOf(path, {...options, signal: controller.signal});
  expect(refusal).toMatchObject({code: "CANCELLED", message: "Copy cancelled.", retryable: false});
  expect(folderState(path)).toEqual(before);
});

test("cancelling interrupts the read of a large file", async () => {
  const large = lab.repository("cancelled-large");
  large.write({hole: ""});
  truncateSync(join(large.path, "hole"), 2e9);
  const controller = new AbortController();
  let read = 0;
  const onProgress = ({completedBytes}: FullExportProgress) => {
    read = completedBytes;
    if (read > 0) controller.abort();
  };
  expect(await lab.refusalOf(large.path, {signal: controller.signal, onProgress})).toMatchObject({
    code: "CANCELLED",
  });
  expect(read).toBeLessThan(1e9);
});

test("rejects a project as soon as a limit is known to be exceeded", async () => {
  const {path, write} = lab.repository("limited", {a: "12345", b: "1234567890"});
  write({c: "untracked"});
  const now = () => 1_700_000_000_000;
  const {parts} = await lab.copyOf(path, {now});
  const packed = parts.reduce((sum, part) => sum + part.bytes, 0);
  const reads: string[] = [];
  const testHooks = {beforeReadFile: (name: string) => reads.push(name)};
  const message = async (options: Partial<ProjectExportOptions>) =>
    (await lab.refusalOf(path, {...options, now, testHooks})).message;

  expect(await message({maxFiles: 2})).toBe("This project has 3 files; the most Lumora can store is 2.");
  expect(await message({maxTreeBytes: 23})).toBe(
    "This project is 24 bytes; the most Lumora can store is 23 bytes.",
  );
  expect(await message({maxProjectBytes: 100})).toMatch(
    /^This project is \d+ bytes; the most Lumora can store is 100 bytes\.$/,
  );
  expect(reads).toEqual([]);
  expect(await message({statfs: async () => ({bavail: 2n, bsize: 4096n})})).toMatch(
    /^Copying this project needs about 67\.1 MB of free space; this Mac has 8\.2 KB\.$/,
  );
  expect(await message({maxProjectBytes: packed - 1})).toMatch(/^This project is [\d.]+ KB; the most/);
  await lab.copyOf(path, {now, maxProjectBytes: packed, maxFiles: 3, maxTreeBytes: 24});
});

test("rejects invalid options before creating anything", async () => {
  const {path} = lab.repository("requested", {a: "1"});
  const outputDirectory = join(lab.folder, "requested-copy");
  const invalid: [string, object][] = [
    ["relative", {}],
    [`${path}\n`, {}],
    [path, {outputDirectory: "relative"}],
    [path, {signal: {}}],
    [path, {homeDirectory: null}],
    [path, {globalExcludesFile: "relative"}],
    [path, {globalAttributesFile: 1}],
    [path, {maxFiles: null}],
    [path, {maxTreeBytes: 0}],
    [path, {maxProjectBytes: 1.5}],
    [path, {attempts: 11}],
    [path, {attempts: 2.5}],
  ];
  const refusal = {code: "INVALID_REQUEST", message: "Choose the project from the list and try again."};
  const before = readdirSync(lab.folder);
  for (const [checkout, options] of invalid)
    await expect(
      createFullProjectExport(checkout, {outputDirectory, ...options}),
      JSON.stringify([checkout, options]),
    ).rejects.toMatchObject(refusal);
  for (const output of ["missing/copy", "home", "requested/copy", "requested/.git/copy", "requested/.."])
    await expect(
      exportProject(path, {outputDirectory: `${lab.folder}/${output}`}),
      output,
    ).rejects.toMatchObject(refusal);
  expect(readdirSync(lab.folder)).toEqual(before);
});

test("does not remove a folder that replaced the output folder", async ({signal}) => {
  const {path} = lab.repository("displaced", {a: "1"});
  const outputDirectory = join(lab.folder, "displaced-copy");
  let reads = 0;
  const beforeReadFile = () => {
    if (reads++ > 0) return;
    renameSync(outputDirectory, `${outputDirectory}-moved`);
    mkdirSync(outputDirectory);
    writeFileSync(join(outputDirectory, "precious"), "");
    // Deleting the file forces a retry.
    rmSync(join(path, "a"));
  };
  await expect(
    exportProject(path, {outputDirectory, signal, testHooks: {beforeReadFile}}),
  ).rejects.toMatchObject({
    code: "INTERNAL",
  });
  expect(readdirSync(outputDirectory)).toEqual(["precious"]);
});

test("leftovers of a killed export do not block the next one", async ({signal}) => {
  const {path} = lab.repository("killed", {a: "1"});
  const outputDirectory = join(lab.folder, "killed-copy");
  const scratch = join(lab.folder, "killed-scratch");
  mkdirSync(scratch);
  const program = `
    import {exportProject} from ${JSON.stringify(join(import.meta.dirname, "project-export.ts"))};
    const beforeFinalCheck = () => {
      console.log("ready");
      return new Promise(() => setTimeout(() => {}, 1e6));
    };
    await exportProject(${JSON.stringify(path)}, {
      outputDirectory: ${JSON.stringify(outputDirectory)},
      testHooks: {beforeFinalCheck},
    });`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", program], {
    env: {...process.env, TMPDIR: scratch},
    stdio: ["ignore", "pipe", "inherit"],
  });
  await once(child.stdout, "data");
  child.kill("SIGKILL");
  await once(child, "close");
  expect(existsSync(join(outputDirectory, "control"))).toBe(true);

  rmSync(outputDirectory, {recursive: true});
  verifyCopy(await exportProject(path, {outputDirectory, tempDirectory: scratch, signal}), outputDirectory);
});

test("reports a disk that fills up during the export, and frees it again", async ({signal, skip}) => {
  const disk = join(lab.folder, "small-disk");
  mkdirSync(disk);
  const mount = spawnSync("mount", ["-t", "tmpfs", "-o", "size=3m", "tmpfs", disk], {encoding: "utf8"});
  skip(mount.status !== 0, `cannot mount a tmpfs: ${mount.error?.message ?? mount.stderr.split("\n")[0]}`);
  try {
    const noise = (bytes: number) => Buffer.from(crypto.getRandomValues(new Uint8Array(bytes)));
    const sixtyKilobytes = Array.from({length: 80}, (_, index) => [`f${index}`, noise(60_000)]);
    const committed = lab.repository("committed-noise", Object.fromEntries(sixtyKilobytes));
    const uncommitted = lab.repository("uncommitted-noise", {a: "1"});
    uncommitted.write(Object.fromEntries(sixtyKilobytes));
    for (const {path} of [committed, uncommitted]) {
      const statfs = async () => ({bavail: 1e9, bsize: 4096});
      await expect(
        exportProject(path, {outputDirectory: join(disk, "copy"), statfs, signal}),
      ).rejects.toMatchObject({
        code: "NOT_ENOUGH_DISK",
        message: "Copying this project needs more free space than this Mac has.",
      });
      expect(readdirSync(disk)).toEqual([]);
    }
  } finally {
    execFileSync("umount", [disk]);
  }
});
