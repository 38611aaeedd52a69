/*
 * Runs the folder history on real Git repositories and plain folders, to pin down when the folder
 * at a path still counts as the one seen before and which times belong to it. Each call of the
 * local `observe` builds a new history from the saved file, so nothing is carried over in memory.
 * The tests typically note a time, change or replace the folder, observe it again and ask whether
 * that time lies in the periods of the folder found.
 */
import {
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import {join} from "node:path";
import {setTimeout as delay} from "node:timers/promises";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {includesTime} from "#shared/bridge/local-projects.ts";
import {createGitWorkshop, type GitWorkshop, type TestRepository} from "../git/testing/repositories.ts";
import {identifyCheckout} from "./checkout-identity.ts";
import {createFolderHistory} from "./folder-history.ts";

let workshop: GitWorkshop;
let folder: string;
let repository: TestRepository;
beforeEach(() => {
  workshop = createGitWorkshop();
  folder = join(workshop.folder, "demo");
  repository = workshop.at(folder);
});
afterEach(() => {
  // One case replaces PATH, which has to be restored before the next test runs Git.
  vi.unstubAllEnvs();
  workshop.remove();
});

/** Observes the folder as a newly started application would. */
async function observe(now = Date.now) {
  // A new history starts with `savedAt` at 0, so its first `save` writes the file even when the
  // scan brought no news.
  const history = createFolderHistory(join(workshop.folder, "data/history.json"), now);
  await history.load();
  const presence = await history.observe(await identifyCheckout(folder));
  await history.save();
  return presence;
}

const remove = () => rmSync(folder, {recursive: true});
const clone = (...args: string[]) => workshop.at(workshop.folder).git("clone", "--quiet", ...args);

function makeRepository(): void {
  workshop.repository("demo", {"readme.md": "# Demo"});
  repository.commit("Second", {"main.ts": "1"});
}

function makePlainFolder(): void {
  mkdirSync(folder);
  writeFileSync(join(folder, "notes.md"), "Notes");
}

/** Publishes the repository as "origin" and commits once more without pushing. */
function publish(): void {
  // The bare clone is made before the last commit, so "Unpushed" exists only in `folder`.
  clone("--bare", folder, "origin.git");
  repository.git("remote", "add", "origin", join(workshop.folder, "origin.git"));
  repository.commit("Unpushed", {"main.ts": "2"});
}

/** Moves the published branch on and rewrites the local one. */
function pushElsewhere(): void {
  clone("origin.git", "elsewhere");
  const elsewhere = workshop.at(join(workshop.folder, "elsewhere"));
  elsewhere.commit("Third", {"main.ts": "3"});
  elsewhere.git("push", "--quiet");
}

test.each<[change: string, make: () => void, change: () => void | Promise<void>]>([
  [
    "rewritten from the first commit and pruned",
    makeRepository,
    () => {
      // An orphan branch has no parent commit. With `main`, the reflog and the unreachable objects
      // gone too, no earlier commit is left to recognise the repository by.
      repository.git("checkout", "--quiet", "--orphan", "fresh");
      repository.commit("Fresh start", {"main.ts": "4"});
      repository.git("branch", "--quiet", "-D", "main");
      repository.git("reflog", "expire", "--expire=now", "--all");
      repository.git("gc", "--quiet", "--prune=now");
    },
  ],
  [
    "deleted and cloned again, without the unpushed commit",
    () => {
      makeRepository();
      publish();
      // Removed before the first scan, so the new clone cannot be recognised by a remote on
      // record.
      repository.git("remote", "remove", "origin");
    },
    () => {
      remove();
      clone("origin.git", "demo");
    },
  ],
  [
    "deleted and cloned again with only the latest commit",
    () => {
      makeRepository();
      publish();
    },
    () => {
      pushElsewhere();
      remove();
      clone("--depth=1", `file://${workshop.folder}/origin.git`, "demo");
    },
  ],
  [
    "moved away for another one, and back",
    makeRepository,
    async () => {
      renameSync(folder, `${folder}-aside`);
      workshop.repository("demo", {"other.md": "Other"});
      // Makes the other repository the last one known at the path. When the first folder returns,
      // it gets a second period, and the noted time must still lie in its first one.
      await observe();
      remove();
      renameSync(`${folder}-aside`, folder);
    },
  ],
  [
    "seen while it was being cloned again",
    makeRepository,
    async () => {
      clone("--bare", folder, "backup.git");
      remove();
      workshop.repository("demo");
      // This scan falls in the middle of the cloning. Later, `findKnown` tries folders with
      // recorded commits first, so the original comes before an entry that has none.
      await observe();
      repository.git("fetch", "--quiet", "../backup.git", "main");
      repository.git("reset", "--quiet", "--hard", "FETCH_HEAD");
    },
  ],
  [
    "a repository whose history was started again",
    makeRepository,
    async () => {
      rmSync(join(folder, ".git"), {recursive: true});
      await observe();
      repository.git("init", "--quiet");
      repository.commit("Fresh start");
    },
  ],
  [
    "inaccessible",
    () => {
      makeRepository();
      rmSync(join(folder, "readme.md"));
      rmSync(join(folder, "main.ts"));
    },
    () => {
      rmSync(join(folder, ".git"), {recursive: true});
      // The link points to itself, so resolving it fails although the folder is still there.
      symlinkSync(".git", join(folder, ".git"));
    },
  ],
  [
    "unreadable for Git",
    makeRepository,
    () => {
      vi.stubEnv("PATH", workshop.home);
    },
  ],
  [
    "a plain folder with other files, then a repository",
    makePlainFolder,
    async () => {
      rmSync(join(folder, "notes.md"));
      writeFileSync(join(folder, "plan.md"), "Plan");
      await observe();
      workshop.repository("demo", {"main.ts": "1"});
      await observe();
      repository.commit("Second", {"main.ts": "2"});
    },
  ],
])("keeps a folder's records when it is %s", async (_, make, change) => {
  make();
  await observe();
  // Stands for a record made while the first folder was at the path. It must still lie in a period
  // of the folder that is found after the change.
  const importedAt = Date.now();
  await change();
  const {recorded} = await observe();
  expect(includesTime(recorded, importedAt)).toBe(true);
});

test.each<[replacement: string, make: () => void, replace: () => void]>([
  [
    "another repository",
    makeRepository,
    () => {
      remove();
      workshop.repository("demo", {"other.md": "Other"});
    },
  ],
  [
    "another repository in the emptied folder",
    makeRepository,
    () => {
      // Only the content is removed. The directory stays the same, so it cannot serve as proof
      // that the project is the same.
      for (const name of readdirSync(folder)) rmSync(join(folder, name), {recursive: true});
      workshop.repository("demo", {"other.md": "Other"});
    },
  ],
  [
    "another project from the same template",
    () => {
      clone("--bare", workshop.repository("template", {"main.ts": ""}).path, "template.git");
      clone("template.git", "demo");
      // Both projects share the template's commit, so one common commit must not be enough to
      // treat them as the same.
      repository.commit("First project", {"main.ts": "1"});
      repository.git("remote", "set-url", "origin", "https://host.invalid/first.git");
    },
    () => {
      remove();
      clone("template.git", "demo");
    },
  ],
  [
    "another plain folder",
    makePlainFolder,
    () => {
      remove();
      // The new folder has a file with the same name and text, so equal content must not be enough
      // for a match.
      makePlainFolder();
    },
  ],
  [
    "a plain folder",
    makeRepository,
    () => {
      remove();
      makePlainFolder();
    },
  ],
])("does not apply a folder's records to %s", async (_, make, replace) => {
  make();
  const {since} = await observe();
  const importedAt = Date.now();
  // File systems count time in steps of several milliseconds, and reuse the inode of a removed folder.
  await delay(20);
  replace();
  const found = await observe();
  expect(found.since).not.toBe(since);
  expect(includesTime(found.recorded, importedAt)).toBe(false);
  // `inUse` starts at the estimated replacement, which can be as early as the last scan of the
  // former folder, shortly before `importedAt`. The check therefore uses a time one second
  // earlier.
  expect(includesTime(found.inUse, importedAt - 1000)).toBe(false);
  // The last period has no end, so the present time belongs to the new folder in both lists.
  expect([found.recorded, found.inUse].map(periods => includesTime(periods, Date.now()))).toEqual([
    true,
    true,
  ]);
});

test("keeps the history that an earlier version wrote", async () => {
  makeRepository();
  await observe();
  remove();
  makePlainFolder();
  // As the second folder at the path, it has the time of this scan as `since`. If the renamed
  // fields below were not understood, the history would start empty and `since` would come from
  // the folder's oldest content instead.
  const {since} = await observe();
  const file = join(workshop.folder, "data/history.json");
  const text = readFileSync(file, "utf8");
  const names = {stats: "marks", periods: "stays", startedAt: "cameAt"};
  writeFileSync(
    file,
    Object.entries(names).reduce((former, [name, old]) => former.replaceAll(`"${name}"`, `"${old}"`), text),
  );
  expect((await observe()).since).toBe(since);
});

test("a record from before the folder was first seen applies unless the folder is younger", async () => {
  const importedAt = Date.now();
  await delay(20);
  const applies = async () => {
    const {recorded} = await observe();
    // Without the history file, the next call sees the path for the first time again and has to
    // estimate the folder's age from its content.
    rmSync(join(workshop.folder, "data"), {recursive: true});
    return includesTime(recorded, importedAt);
  };
  makePlainFolder();
  expect(await applies()).toBe(false);
  utimesSync(join(folder, "notes.md"), 1, 1); // Restored from a backup.
  expect(await applies()).toBe(true);
  remove();
  workshop.repository("demo");
  // Git stores dates in whole seconds. If `importedAt` is at 10.3 s and the commit is made at 10.4
  // s, rounding down would date it to 10 s, before the record; rounding up gives 11 s.
  repository.git(
    "commit",
    "--quiet",
    "--allow-empty",
    "--message=New",
    `--date=@${Math.ceil(Date.now() / 1000)}`,
  );
  expect(await applies()).toBe(false);
  remove();
  makeRepository();
  expect(await applies()).toBe(true);
  // HEAD now names a branch without commits, while `main` keeps the old ones. The repository must
  // not seem younger for that.
  repository.git("checkout", "--quiet", "--orphan", "fresh");
  expect(await applies()).toBe(true);
});

test.each([
  ["behind", -1],
  ["ahead", 1],
])("a clock that was %s when the folder was replaced mixes up no records", async (_, direction) => {
  makeRepository();
  await observe();
  const importedAt = Date.now();
  // Moves the first folder's `seenAt` on to `importedAt` or later. With the clock behind, the
  // replacement's period starts at that `seenAt` instead of the wrong time, and so leaves the
  // record out.
  await observe();
  remove();
  workshop.repository("demo", {"other.md": "Other"});
  // The clock is off by 1e10 ms, about 116 days. If it is ahead, the new period is saved with a
  // start in the future, and the next scan lowers that start to its own time.
  await observe(() => Date.now() + direction * 1e10);
  const {recorded} = await observe();
  expect([importedAt, Date.now()].map(time => includesTime(recorded, time))).toEqual([false, true]);
});
