import {mkdirSync, renameSync, symlinkSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import type {RepositorySnapshot} from "../../shared/bridge/local-projects.ts";
import {ReviewError} from "../git/review-errors.ts";
import {
  createGitWorkshop,
  type GitWorkshop,
  type TestFiles,
  writeTestFiles,
} from "../git/test-repositories.ts";
import {createProjectPreviews, type RepositoryReview} from "./project-preview.ts";

let workshop: GitWorkshop;
let root: string;
let time: number;
/** What the review sees; a preview holds only while it stays. */
let snapshot: RepositorySnapshot;
beforeEach(() => {
  workshop = createGitWorkshop();
  root = join(workshop.folder, "project");
  mkdirSync(root);
  time = 0;
  snapshot = {
    version: 1,
    kind: "folder",
    checkoutId: "folder",
    repositoryId: null,
    head: "none",
    branch: null,
    baseCommit: null,
    changes: null,
    comparison: null,
    status: null,
    indexMode: null,
    fingerprint: "first",
  };
});
afterEach(() => workshop.remove());

const review: RepositoryReview = {
  captureRepositorySnapshot: async () => snapshot,
  async assertRepositorySnapshot(_folder, expected) {
    if (expected.fingerprint !== snapshot.fingerprint) throw new ReviewError("REVIEW_CHANGED");
    return snapshot;
  },
  listRepositoryFiles: async (folder, args) => ({
    stdout: Buffer.from(`${workshop.at(folder).git("ls-files", ...args)}`),
  }),
};

function start(options: {readonly scanEntries?: number; readonly review?: RepositoryReview} = {}) {
  const checkout = {
    id: "checkout",
    path: root,
    branch: null,
    available: true,
    sources: [],
    lastUsedAt: null,
    remote: "none",
    tobbleProject: null,
  } as const;
  return createProjectPreviews({
    getCheckout: async () => ({checkout, name: "Project", git: snapshot.kind === "git"}),
    review,
    now: () => time,
    ...options,
  });
}

const ordinary: TestFiles = {"b.txt": "b", "A.txt": "aa", "src/c.ts": "ccc"};
const paths = (files: readonly {readonly path: string}[]) => files.map(({path}) => path);

test("text files are listed; everything else is counted by why it stays", async () => {
  writeTestFiles(root, {
    ...ordinary,
    ".env.production": "",
    "Credentials.json": "",
    "server.KEY": "",
    "src/dist": "",
    "Node_Modules/x.js": "",
    "a:b": "",
    link: {link: "b.txt"},
    "large.txt": "x".repeat(524_289),
    "picture.png": "\x89PNG\0",
    "latin.txt": Buffer.from([0x61, 0xe4]),
    "notes.txt": "see\n-----BEGIN OPENSSH PRIVATE KEY-----\nabc",
    [`${"d".repeat(120)}/${"e".repeat(120)}`]: "",
  });
  workshop.at(root).feed("", "init", "--quiet", "--bare", join(workshop.folder, "unrelated"));
  const preview = await start().preview("checkout");
  expect(paths(preview.files)).toEqual(["A.txt", "b.txt", "src/c.ts"]);
  expect(preview.files[0]).toEqual({path: "A.txt", bytes: 2});
  expect(Object.fromEntries(preview.excluded.map(({reason, count}) => [reason, count]))).toEqual({
    "Private files and generated folders": 5,
    "Unsupported file paths": 2,
    "Symbolic links": 1,
    "Files larger than 512 KiB": 1,
    "Binary files": 1,
    "Non-UTF-8 files": 1,
    "Private key contents": 1,
  });
  expect(preview).toMatchObject({
    complete: true,
    notice: null,
    checkoutId: "checkout",
    path: root,
    name: "Project",
  });
});

test("in a repository only what Git lists counts, tracked or not", async () => {
  const {path} = workshop.repository("project", {...ordinary, ".gitignore": "*.log\nout/\n"});
  snapshot = {...snapshot, kind: "git", branch: "main", indexMode: "standard"};
  writeTestFiles(path, {"new.txt": "", "run.log": "", "out/deep/x.txt": ""});
  const preview = await start().preview("checkout");
  expect(paths(preview.files)).toEqual([".gitignore", "A.txt", "b.txt", "new.txt", "src/c.ts"]);
  expect(preview.excluded).toEqual(
    expect.arrayContaining([
      {reason: "Git-ignored files", count: 1},
      {reason: "Git-ignored or empty folders", count: 1},
    ]),
  );
  expect(preview).toMatchObject({complete: true, branch: "main"});
});

test("a preview that could not see everything says why", async () => {
  writeTestFiles(root, ordinary);
  const noticeOf = async (previews = start()) => {
    const {complete, notice} = await previews.preview("checkout");
    expect(complete).toBe(notice === null);
    return notice;
  };
  expect(await noticeOf(start({scanEntries: 2}))).toMatch(/^This folder is too large to preview completely/);
  snapshot = {...snapshot, kind: "git", indexMode: "standard"};
  expect(await noticeOf()).toMatch(/^Git could not list this checkout safely/);
  snapshot = {...snapshot, indexMode: "split"};
  expect(await noticeOf()).toMatch(/^This checkout uses a split Git index/);

  const failing = (code: "REVIEW_CHANGED" | "REVIEW_UNAVAILABLE") => () =>
    Promise.reject(new ReviewError(code));
  const unavailable = {...review, captureRepositorySnapshot: failing("REVIEW_UNAVAILABLE")};
  expect(await noticeOf(start({review: unavailable}))).toMatch(/^This repository could not be reviewed/);
  snapshot = {...snapshot, kind: "folder", indexMode: null};
  const changing = {...review, assertRepositorySnapshot: failing("REVIEW_CHANGED")};
  expect(await noticeOf(start({review: changing}))).toMatch(/^This checkout or its Git state changed/);
});

test("a selection is read only as long as nothing changed since its preview", async () => {
  writeTestFiles(root, {...ordinary, __proto__: null, "bom.txt": "\ufefftext"});
  const previews = start();
  const {id} = await previews.preview("checkout");
  const read = (selected: unknown, previewId: unknown = id) => previews.readSelection(previewId, selected);
  const selection = await read(["src/c.ts", "bom.txt", "A.txt"]);
  expect(selection).toEqual({
    name: "Project",
    files: {"src/c.ts": "ccc", "bom.txt": "\ufefftext", "A.txt": "aa"},
  });
  expect(Object.keys(selection.files)).toEqual(["src/c.ts", "bom.txt", "A.txt"]);

  const wrongCount = "Select between 1 and 200 different text files.";
  for (const selected of [[], ["A.txt", "A.txt"], Array.from({length: 201}, String), "A.txt", undefined])
    await expect(read(selected)).rejects.toThrow(wrongCount);
  for (const selected of [["none"], ["../b.txt"], [7]])
    await expect(read(selected)).rejects.toThrow("A selected file was not in the preview.");

  writeTestFiles(root, {"b.txt": "changed"});
  const changed = "File changed since the preview: b.txt. Refresh before creating a hosted copy.";
  await expect(read(["A.txt", "b.txt"])).rejects.toThrow(changed);
  renameSync(join(root, "b.txt"), join(root, "elsewhere"));
  await expect(read(["b.txt"])).rejects.toThrow(changed);
  symlinkSync("elsewhere", join(root, "b.txt"));
  await expect(read(["b.txt"])).rejects.toThrow("File changed or is a symbolic link. Refresh the preview.");

  snapshot = {...snapshot, fingerprint: "second"};
  await expect(read(["A.txt"])).rejects.toThrow("This checkout or its Git state changed.");
  snapshot = {...snapshot, fingerprint: "first"};
  time = 900_000;
  for (const previewId of [id, "none", undefined])
    await expect(read(["A.txt"], previewId)).rejects.toThrow(
      "This preview expired. Preview the project again.",
    );
});

test("a selection stays below 4 MiB, and ten previews are kept", async () => {
  const large = Array.from({length: 9}, (_, index) => `large-${index}`);
  writeTestFiles(root, Object.fromEntries(large.map(name => [name, "x".repeat(500_000)])));
  const previews = start();
  const first = await previews.preview("checkout");
  expect(Object.keys((await previews.readSelection(first.id, large.slice(1))).files)).toHaveLength(8);
  await expect(previews.readSelection(first.id, large)).rejects.toThrow(
    "Selected files exceed the 4 MiB text limit. Select fewer files.",
  );
  const second = await previews.preview("checkout");
  for (let count = 0; count < 9; count++) await previews.preview("checkout");
  await expect(previews.readSelection(first.id, [large[0]])).rejects.toThrow("expired");
  await expect(previews.readSelection(second.id, [large[0]])).resolves.toBeDefined();
});
