/**
 * Publishes a checkout's work and changes it, interrupts the next publishing at every Git command, then repeats that.
 * Nothing in the checkout may change, and the work must have been published in the end.
 *
 *   npm run fuzz -- publishing [--seed 1] [--one-in 1] [--jobs 4]
 *
 * The seed picks how each command is interrupted and, with --one-in, which ones are.
 */
import assert from "node:assert/strict";
import {join} from "node:path";
import {parseArgs} from "node:util";
import {createGitWorkshop} from "#shell/git/testing/repositories.ts";
import {protectedContents} from "#shell/github/testing/folder-contents.ts";
import {githubCheckout, pathWithGitHub, simulateGitHub, tobbleIn} from "../../tobble/testing/checkouts.ts";
import {GIT_INTERRUPTIONS, type GitInterruption, interruptGit} from "./support/interrupted-git.ts";
import {createRandom} from "./support/random.ts";
import {runScenarios} from "./support/run-scenarios.ts";

const {values} = parseArgs({
  options: {
    seed: {type: "string", default: "1"},
    "one-in": {type: "string", default: "1"},
    jobs: {type: "string", default: "4"},
  },
});

/** Returns the Git commands of an uninterrupted run, and the outcome of the interrupted one. */
async function runScenario(interruption?: {readonly at: number; readonly how: GitInterruption}) {
  using cleanup = new DisposableStack();
  const workshop = cleanup.adopt(createGitWorkshop(), ({remove}) => remove());
  const {checkout, upstream} = githubCheckout({"a.txt": "a", "b.txt": "b"}, workshop);
  const {git, path} = checkout;
  git("config", "tobble.project", "room_a");
  const head = checkout.commit("Unpushed", {"c.txt": "c"});
  checkout.write({"b.txt": "staged", ".env": "TOKEN=1"});
  git("add", "b.txt");
  checkout.write({"a.txt": "edited", "b.txt": "edited", "new.txt": "new", "kept.txt": "kept"});
  const publish = () => tobbleIn(path, workshop.home)(["publish", "claude"]);
  interruptGit(join(workshop.home, "bin"), {at: -1, how: "fail"});
  await publish();
  checkout.write({"a.txt": "edited again", "b.txt": null, "new.txt": "new again"});
  const contents = () =>
    Object.entries(protectedContents(path)).filter(([name]) => !name.startsWith(".git/tobble/"));
  const before = contents();
  const ref = upstream.git("for-each-ref", "--format=%(refname)", "refs/heads/tobble");
  const published = () => upstream.git("show", `${ref}:a.txt`, `${ref}:new.txt`) === "edited againnew again";

  const calls = interruptGit(join(workshop.home, "bin"), interruption ?? {at: -1, how: "fail"});
  await publish();
  const commands = calls();
  assert.deepEqual(contents(), before, "the checkout changed");
  const outcome = published() ? "published" : "not published";

  interruptGit(join(workshop.home, "bin"), {at: -1, how: "fail"});
  await publish();
  assert.deepEqual(contents(), before, "the checkout changed");
  assert(published());
  const changes = upstream.git("diff-tree", "-r", "--name-status", head, ref);
  assert.equal(changes.replaceAll(/\s+/g, " "), "M a.txt D b.txt A kept.txt A new.txt");
  for (const repository of [checkout, upstream]) repository.git("fsck", "--strict");
  return {commands, outcome};
}

// The interrupted `git` runs the one that simulates GitHub.
using cleanup = new DisposableStack();
const {home} = cleanup.adopt(createGitWorkshop(), ({remove}) => remove());
simulateGitHub(home);
process.env.PATH = pathWithGitHub(home);

const random = createRandom(Number(values.seed));
const {commands, outcome} = await runScenario();
assert.equal(outcome, "published");
console.log(`Publishing takes ${commands.length} Git commands.`);
const scenarios = [...commands.entries()]
  .map(([at, command]) => ({command, interruption: {at, how: random.pick(GIT_INTERRUPTIONS)}}))
  .filter(() => random.oneIn(Number(values["one-in"])));

await runScenarios({
  scenarios,
  jobs: Number(values.jobs),
  run: async ({interruption}) => (await runScenario(interruption)).outcome,
  describe: ({interruption, command}) => `${JSON.stringify(interruption)} ${command.slice(0, 120)}`,
});
