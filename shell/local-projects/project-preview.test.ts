import {mkdirSync, renameSync, symlinkSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {ReviewError} from "../git/review-errors.ts";
import {
  createGitWorkshop,
  type GitWorkshop,
  type TestFiles,
  writeTestFiles,
} from "../git/testing/repositories.ts";
import {createProjectPreviews, type ProjectPreviewsOptions} from "./project-preview.ts";
import * as repositoryReview from "./review/repository-review.ts";

let workshop: GitWorkshop;
let root: string;
let time: number;
beforeEach(() => {
  workshop = createGitWorkshop();
  root = join(workshop.folder, "project");
  mkdirSync(root);
  time = 0;
});
afterEach(() => workshop.remove());

function start(options: Partial<ProjectPreviewsOptions> = {}) {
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
  const getCheckout = async () => ({checkout, name: "Project", git: false});
  return createProjectPreviews({getCheckout, now: () => time, ...options});
}

const ordinary: TestFiles = {"b.txt": "b", "A.txt": "aa", "src/c.ts": "ccc"};
const paths = (files: readonly {readonly path: string}[]) => files.map(({path}) => path);

test("lists text files and counts everything else by exclusion reason", async () => {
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
    repository: {kind: "folder"},
  });
});

test("in a repository, includes only files that Git lists, and only while it still lists them", async () => {
  const {path} = workshop.repository("project", {...ordinary, ".gitignore": "*.log\nout/\n"});
  writeTestFiles(path, {"new.txt": "", "run.log": "", "out/deep/x.txt": ""});
  const previews = start();
  const preview = await previews.preview("checkout");
  expect(preview).toMatchObject({complete: true, branch: "main", repository: {kind: "git"}});
  expect(paths(preview.files)).toEqual([".gitignore", "A.txt", "b.txt", "new.txt", "src/c.ts"]);
  expect(preview.excluded).toEqual(
    expect.arrayContaining([
      {reason: "Git-ignored files", count: 1},
      {reason: "Git-ignored or empty folders", count: 1},
    ]),
  );
  expect(await previews.readSelection(preview.id, ["b.txt"])).toEqual({
    name: "Project",
    files: {"b.txt": "b"},
  });
  writeTestFiles(path, {"A.txt": "changed"});
  await expect(previews.readSelection(preview.id, ["b.txt"])).rejects.toThrow(
    "This checkout or its Git state changed. Refresh the review before creating a hosted copy.",
  );
});

test("an incomplete preview gives the reason and cannot be read", async () => {
  const {git} = workshop.repository("project", ordinary);
  const noticeOf = async (options?: Partial<ProjectPreviewsOptions>) => {
    const previews = start(options);
    const {id, complete, notice} = await previews.preview("checkout");
    expect(complete).toBe(false);
    await expect(previews.readSelection(id, ["b.txt"])).rejects.toThrow("Preview the complete folder before");
    return notice;
  };
  expect(await noticeOf({scanEntries: 2})).toMatch(/^This folder is too large to preview completely/);
  const failing = (code: "REVIEW_CHANGED" | "REVIEW_UNAVAILABLE") => () =>
    Promise.reject(new ReviewError(code));
  const changing = {...repositoryReview, assertRepositorySnapshot: failing("REVIEW_CHANGED")};
  expect(await noticeOf({review: changing})).toMatch(/^This checkout or its Git state changed/);
  const silent = {...repositoryReview, listRepositoryFiles: failing("REVIEW_UNAVAILABLE")};
  expect(await noticeOf({review: silent})).toMatch(/^Git could not list this checkout safely/);
  git("update-index", "--split-index");
  expect(await noticeOf()).toMatch(/^This checkout uses a split Git index/);
  writeTestFiles(root, {".git/index": "damaged"});
  expect(await noticeOf()).toMatch(/^This repository could not be reviewed safely/);
});

test("rejects a selection whose files changed after the preview", async () => {
  writeTestFiles(root, {...ordinary, "bom.txt": "\ufefftext"});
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

  time = 900_000;
  for (const previewId of [id, "none", undefined])
    await expect(read(["A.txt"], previewId)).rejects.toThrow(
      "This preview expired. Preview the project again.",
    );
});

test("limits a selection to 4 MiB and keeps ten previews", async () => {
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
