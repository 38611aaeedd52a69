import {join} from "node:path";
import {afterAll, beforeAll, expect, test} from "vitest";
import {createGitWorkshop} from "../git/test-repositories.ts";
import type {FullExportOptions, FullExportProgress} from "./complete-export.ts";
import {createFullProjectExport, sourceFingerprint} from "./complete-export.ts";
import {folderState, verifyCopy} from "./test-copies.ts";

const workshop = createGitWorkshop();
const environment = {...process.env};
let copies = 0;

beforeAll(() => {
  process.env.HOME = workshop.home;
  delete process.env.XDG_CONFIG_HOME;
});
afterAll(() => {
  Object.assign(process.env, environment);
  workshop.remove();
});

async function copyOf(path: string, options: Partial<FullExportOptions> = {}) {
  const outputDirectory = join(workshop.folder, `copy-${++copies}`);
  const copy = await createFullProjectExport(path, {outputDirectory, ...options});
  const files = verifyCopy(copy, outputDirectory);
  const texts = Object.fromEntries([...files].map(([name, content]) => [name, content.toString("latin1")]));
  return {...copy, files: texts};
}

test("a repository arrives with every ref, its uncommitted work, and not a byte or time changed", async () => {
  const repository = workshop.repository("whole", {
    "README.md": "one\n",
    "deleted.txt": "gone soon",
    "edited.txt": "before",
    "kept/.env": "TOKEN=1",
    "run.sh": {executable: "#!/bin/sh\n"},
    "to-link": "file",
    ".gitignore": "*.log\n/build/\n",
    "link-out": {link: "/etc"},
  });
  const {git, path} = repository;
  const first = git("rev-parse", "HEAD");
  repository.commit("Second", {"README.md": "two\n"});
  git("tag", "-a", "-m", "tag", "v1");
  git("tag", "-a", "-m", "tag of a tag", "nested", "v1");
  git("tag", "tree", "HEAD^{tree}");
  git("tag", "blob", "HEAD:README.md");
  git("tag", "HEAD", first);
  git("branch", "side", first);
  git("update-ref", "refs/heads/refs/heads/main", first);
  git("update-ref", "refs/heads/SIDE", "HEAD");
  git("update-ref", "refs/remotes/origin/main", first);
  git("symbolic-ref", "refs/remotes/origin/HEAD", "refs/remotes/origin/main");
  git("update-ref", "refs/codex/turn-diffs/checkpoints/1", "HEAD");
  git("notes", "add", "-m", "note");
  for (const text of ["a", "b"]) {
    repository.write({"edited.txt": text});
    git("stash", "push", "--quiet");
  }
  git("pack-refs", "--all");
  git("repack", "-adq");
  const expected = git("rev-list", "--count", "--branches", "--remotes", "v1", "nested", "HEAD");

  repository.write({
    "deleted.txt": null,
    "edited.txt": "after",
    "to-link": {link: "edited.txt"},
    "new/ünïcode \u{1F600}.txt": "neu",
    "new/.env.local": "SECRET=1",
    "new/noise.log": "ignored",
    "new/empty": "",
    "build/out": "ignored",
    circle: {link: "circle"},
    "staged.txt": "staged",
  });
  git("add", "staged.txt");
  const before = folderState(path);
  const progress: FullExportProgress[] = [];
  const copy = await copyOf(join(path, "new"), {
    now: () => 1_700_000_000_999,
    maxProjectBytes: 1e9,
    onProgress: report => {
      progress.push(report);
      throw new Error("a broken progress bar");
    },
  });
  expect(folderState(path)).toEqual(before);

  expect(copy.files).toEqual({
    ".gitignore": "*.log\n/build/\n",
    "README.md": "two\n",
    circle: "circle",
    "edited.txt": "after",
    "link-out": "/etc",
    "new/empty": "",
    [Buffer.from("new/ünïcode \u{1F600}.txt").toString()]: "neu",
    "run.sh": "#!/bin/sh\n",
    "staged.txt": "staged",
    "to-link": "edited.txt",
  });
  const {manifest, receipt} = copy;
  expect(manifest.source).toEqual({kind: "git", subdirectory: "new", ignoreDefaults: []});
  expect(manifest.head).toEqual({kind: "branch", ref: "refs/heads/main", commit: git("rev-parse", "HEAD")});
  expect(manifest.refs.map(ref => ref.name)).toEqual([
    "refs/heads/SIDE",
    "refs/heads/main",
    "refs/heads/refs/heads/main",
    "refs/heads/side",
    "refs/remotes/origin/HEAD",
    "refs/remotes/origin/main",
    "refs/tags/HEAD",
    "refs/tags/blob",
    "refs/tags/nested",
    "refs/tags/tree",
    "refs/tags/v1",
  ]);
  expect(manifest.refs[4]?.symbolicTarget).toBe("refs/remotes/origin/main");
  expect(receipt).toMatchObject({
    commitCount: Number(expected),
    createdWorkingCommit: true,
    stashCount: 2,
    refsNotCarried: [
      {name: "refs/codex/turn-diffs/checkpoints/1", reason: "codex-checkpoint"},
      {name: "refs/notes/commits", reason: "other-namespace"},
      {name: "refs/stash", reason: "stash"},
    ],
    withheld: [
      {path: "kept/.env", rule: "env-file", inHistory: true},
      {path: "new/.env.local", rule: "env-file", inHistory: false},
    ],
    filteredNotCopied: [],
    foldersNotCopied: [],
    historyHoldsWithheld: [],
    contentWithheld: [],
  });

  const fractions = progress.filter(report => report.stage === "packing").map(report => report.fraction ?? 0);
  expect(fractions).toEqual(fractions.toSorted((a, b) => a - b));
  expect([fractions.includes(0.9), fractions.at(-1)]).toEqual([true, 1]);
  const bytes = progress.map(report => report.completedBytes);
  expect(bytes).toEqual(bytes.toSorted((a, b) => a - b));
  expect(progress.findLast(report => report.stage === "reading")).toMatchObject({
    fraction: 1,
    files: {done: copy.summary.fileCount, total: copy.summary.fileCount},
  });

  const again = await copyOf(join(path, "new"), {now: () => 1_700_000_000_000});
  expect(again.receipt.workingCommit).toBe(receipt.workingCommit);
  expect(again.fingerprint).toBe(copy.fingerprint);
  expect(await sourceFingerprint(join(path, "new"))).toBe(copy.fingerprint);
});
