/**
 * Interrupts a background refresh at every Git command and file operation. The checkout must stay wholly at the old
 * commit or reach the new one, at the latest with the next refresh, and keep whatever the user has edited.
 *
 *   npm run fuzz -- refresh [--seed 1] [--one-in 1] [--jobs 4]
 *
 * The seed picks how each step is interrupted, what the user edits afterwards and, with --one-in, which steps are.
 */
import assert from "node:assert/strict";
import {existsSync, readdirSync, readFileSync, utimesSync} from "node:fs";
import {join} from "node:path";
import {parseArgs} from "node:util";
import {createGitWorkshop, type TestFiles} from "#shell/git/testing/repositories.ts";
import {githubCheckout, tobbleIn} from "../../tobble/testing/checkouts.ts";
import {GIT_INTERRUPTIONS, type GitInterruption, interruptGit} from "./support/interrupted-git.ts";
import type {InstallerInterruption} from "./support/interrupted-installer.ts";
import {createRandom} from "./support/random.ts";
import {runScenarios} from "./support/run-scenarios.ts";

const {values} = parseArgs({
  options: {
    seed: {type: "string", default: "1"},
    "one-in": {type: "string", default: "1"},
    jobs: {type: "string", default: "4"},
  },
});

const OLD: TestFiles = {
  "edited.txt": "old",
  "removed/deep/file.txt": "old",
  "becomes-folder": "old",
  "becomes-file/inner.txt": "old",
  link: {link: "edited.txt"},
  "unrelated.txt": "same",
};
const NEW: TestFiles = {
  ".gitattributes": "*.up filter=upper",
  "edited.txt": {executable: "new"},
  removed: null,
  "becomes-folder": null,
  "becomes-folder/inner.txt": "new",
  "becomes-file": null,
  link: {link: "unrelated.txt"},
  "added/file.up": "new",
};
/** What the user may save after the interruption. */
const EDITS = ["edited.txt", "removed/deep/file.txt", "added/file.up", "unrelated.txt", "untracked.txt"];

interface Interruption {
  readonly at: number;
  readonly how: GitInterruption | "kill the installer";
  readonly edit: string | undefined;
}

/** Returns the number of steps of each kind, and the outcome. */
async function runScenario(interruption?: Interruption) {
  using cleanup = new DisposableStack();
  const workshop = cleanup.adopt(createGitWorkshop(), ({remove}) => remove());
  const {checkout, upstream} = githubCheckout(OLD, workshop);
  const {git, path} = checkout;
  git("config", "tobble.project", "room_a");
  git("config", "filter.upper.smudge", "tr a-z A-Z");
  git("config", "filter.upper.clean", "tr A-Z a-z");
  checkout.write({"untracked.txt": "mine"});
  // "becomes-file" is removed before it is written again.
  upstream.write(NEW);
  const [from, to] = [git("rev-parse", "HEAD"), upstream.commit("New", {"becomes-file": "new"})];

  const {at = -1, how = "fail", edit} = interruption ?? {};
  const isInstallerKill = how === "kill the installer";
  const operationsFile = join(workshop.folder, "operations");
  const preload = ["--import", join(import.meta.dirname, "support/interrupted-installer.ts")];
  const refresh = (killAt: number) =>
    tobbleIn(
      path,
      workshop.home,
      preload,
    )(["refresh", "--json"], {
      env: {KILL_AT: String(killAt), OPERATIONS_FILE: operationsFile} satisfies InstallerInterruption,
    });
  const calls = interruptGit(join(workshop.home, "bin"), isInstallerKill ? {at: -1, how: "fail"} : {at, how});
  const {stdout} = await refresh(isInstallerKill ? at : -1);
  const steps = {
    calls: calls(),
    operations: existsSync(operationsFile) ? Number(readFileSync(operationsFile, "utf8")) : 0,
  };
  interruptGit(join(workshop.home, "bin"), {at: -1, how: "fail"});

  const changed = () =>
    git("status", "--porcelain", "--no-renames")
      .split("\n")
      .filter(line => line !== "?? untracked.txt")
      .join("\n")
      .trim();
  const head = git("rev-parse", "HEAD");
  const isHalfway = existsSync(join(path, ".git/tobble-fast-forward"));
  assert([from, to].includes(head), "the branch is elsewhere");
  if (!isHalfway) assert.equal(changed(), "", "the checkout is modified");
  assert.equal(readFileSync(join(path, "untracked.txt"), "utf8"), "mine");

  // A process that is killed while it writes its lock file leaves an empty one, which expires.
  const lock = join(path, ".git/tobble-fast-forward.lock");
  if (existsSync(lock)) utimesSync(lock, 0, 0);
  if (edit) checkout.write({[edit]: "edit"});
  const report = await refresh(-1);
  assert(report.stdout && JSON.parse(report.stdout).ok, JSON.stringify(report));
  const end = git("rev-parse", "HEAD");
  if (edit) {
    assert.equal(readFileSync(join(path, edit), "utf8"), "edit", "the edit is lost");
    assert(
      changed()
        .split("\n")
        .every(
          line => line.slice(2).trim() === edit || line.slice(3) === `${edit.split("/")[0]}/` || line === "",
        ),
      `more than the edit has changed: ${changed()}`,
    );
  } else {
    assert.equal(end, to, report.stdout);
    assert.equal(changed(), "", "the checkout is modified");
  }
  git("fsck", "--strict");
  const leftovers = readdirSync(join(path, ".git"), {recursive: true}).filter(name =>
    /tobble-|\.lock$/.test(String(name)),
  );
  assert.deepEqual(leftovers, []);
  const names = {[from]: "old", [to]: "new"};
  return {...steps, outcome: `${isHalfway ? "halfway" : names[head]}, then ${names[end]}`, stdout};
}

const random = createRandom(Number(values.seed));
const {calls, operations, outcome} = await runScenario();
assert.equal(outcome, "new, then new");
console.log(`A refresh takes ${calls.length} Git commands, and installing ${operations} file operations.`);
const scenarios = [];
for (const [at, description] of [...calls, ...Array.from({length: operations}, () => undefined)].entries()) {
  const interruption: Interruption = {
    at: description === undefined ? at - calls.length + 1 : at,
    how: description === undefined ? "kill the installer" : random.pick(GIT_INTERRUPTIONS),
    edit: random.oneIn(2) ? random.pick(EDITS) : undefined,
  };
  if (random.oneIn(Number(values["one-in"]))) scenarios.push({interruption, description});
}

await runScenarios({
  scenarios,
  jobs: Number(values.jobs),
  run: async ({interruption}) => (await runScenario(interruption)).outcome,
  describe: ({interruption, description = "file operation"}) =>
    `${JSON.stringify(interruption)} ${description.slice(0, 120)}`,
});
