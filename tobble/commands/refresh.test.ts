import {existsSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import type {TestRepository} from "#shell/git/testing/repositories.ts";
import {protectedContents} from "#shell/github/testing/folder-contents.ts";
import {githubCheckout} from "../testing/checkouts.ts";

/** A connected checkout that is one commit behind its origin. */
function setUp() {
  const fixture = githubCheckout();
  fixture.checkout.git("config", "tobble.project", "room_a");
  const tip = fixture.upstream.commit("Second", {"a.txt": "theirs", "new.txt": "theirs"});
  const refresh = async (env?: Record<string, string>): Promise<unknown> =>
    JSON.parse((await fixture.tobble(["refresh", "--json"], {env})).stdout);
  return {...fixture, tip, refresh};
}

/** Everything of the user's: working files, index entries, local refs and HEAD. */
const userState = ({path, git}: TestRepository) => ({
  files: Object.entries(protectedContents(path)).filter(([name]) => !name.startsWith(".git/")),
  index: git("ls-files", "--stage", "-v"),
  refs: git("for-each-ref", "refs/heads", "refs/tags", "refs/stash"),
  head: readFileSync(join(path, ".git/HEAD"), "utf8"),
});

test("fast-forwards a clean default branch, keeping untracked files and ignoring hooks and merge settings", async () => {
  const {checkout, upstream, refresh} = setUp();
  for (const repository of [checkout, upstream]) repository.git("branch", "--move", "trunk");
  checkout.git("config", "branch.trunk.mergeOptions", "--no-ff --squash --strategy=ours");
  checkout.git("config", "pull.twohead", "ours");
  checkout.write({"notes.txt": "mine", ".git/hooks/post-merge": {executable: "#!/bin/sh\ntouch hooked\n"}});
  expect(await refresh()).toMatchObject({ok: true, behind: 0, ahead: 0, fastForwarded: true});
  expect(checkout.git("rev-parse", "trunk")).toBe(upstream.git("rev-parse", "trunk"));
  expect(checkout.git("status", "--porcelain")).toBe("?? notes.txt");
  expect(await refresh()).toMatchObject({ok: true, reason: "up-to-date", fastForwarded: false});
});

const UNSAFE: Record<string, (checkout: TestRepository, upstream: TestRepository) => unknown> = {
  "an unrelated edit": ({write}) => write({"b.txt": "mine"}),
  "a staged change": ({write, git}) => [write({"c.txt": "mine"}), git("add", "c.txt")],
  "an untracked file in the way": ({write}) => write({"new.txt": "mine"}),
  "an ignored file in the way": ({write}) => write({"new.txt": "mine", ".git/info/exclude": "new.txt"}),
  "an edit hidden by assume-unchanged": ({write, git}) => [
    git("update-index", "--assume-unchanged", "a.txt"),
    write({"a.txt": "mine"}),
  ],
  "an edit hidden by skip-worktree": ({write, git}) => [
    git("update-index", "--skip-worktree", "a.txt"),
    git("config", "merge.autoStash", "true"),
    write({"a.txt": "mine"}),
  ],
  "a required filter that fails": ({write, git}) => [
    write({".git/info/attributes": "new.txt filter=large"}),
    git("config", "filter.large.smudge", "false"),
    git("config", "filter.large.required", "true"),
  ],
  "a local commit": ({commit}) => commit("Mine", {"b.txt": "mine"}),
  "another branch": ({git}) => git("switch", "--create", "feature"),
  "a detached HEAD": ({git}) => git("switch", "--detach"),
  "a bisect in progress": ({git}) => git("bisect", "start"),
  "a locked index": ({write}) => write({".git/index.lock": ""}),
  "a locked branch": ({write}) => write({".git/refs/heads/main.lock": ""}),
  "an incoming filter that fails": ({git}, upstream) => {
    git("config", "filter.large.smudge", "false");
    git("config", "filter.large.required", "true");
    upstream.commit("Third", {".gitattributes": "*.txt filter=large", "0.txt": "theirs"});
  },
  "a moved submodule": ({git}, upstream) => {
    const submodule = ["-c", "protocol.file.allow=always", "submodule"];
    upstream.git(...submodule, "add", "--quiet", upstream.path, "sub");
    upstream.commit("Add a submodule");
    git("pull", "--quiet", upstream.path, "main");
    git(...submodule, "update", "--init", "--quiet");
    upstream.git("-C", "sub", "switch", "--quiet", "--detach", "HEAD~1");
    upstream.commit("Move the submodule");
  },
  "a refspec that overwrites local branches": ({git, commit}) => [
    commit("Unpushed"),
    git("switch", "--detach"),
    git("config", "remote.origin.fetch", "+refs/heads/*:refs/heads/*"),
  ],
};

test.for(Object.entries(UNSAFE))("only reports the distance with %s", async ([, prepare]) => {
  const {checkout, upstream, refresh} = setUp();
  prepare(checkout, upstream);
  const before = userState(checkout);
  expect(await refresh()).toMatchObject({ok: true, reason: "behind", fastForwarded: false});
  expect(userState(checkout)).toEqual(before);
  expect(checkout.git("rev-parse", "origin/main")).toBe(upstream.git("rev-parse", "main"));
});

test("keeps local commits when the origin's branch is rewritten", async () => {
  const {checkout, upstream, tip, refresh} = setUp();
  await refresh();
  upstream.git("commit", "--amend", "--message", "Rewritten");
  expect(await refresh()).toMatchObject({behind: 1, ahead: 1, fastForwarded: false});
  expect(checkout.git("rev-parse", "HEAD")).toBe(tip);
});

test("a fast-forward that has begun finishes even if the refresh is killed", async () => {
  const {checkout, workshop, tip, tobble} = setUp();
  const [started, proceed] = [join(workshop.home, "started"), join(workshop.home, "proceed")];
  checkout.write({".git/info/attributes": "new.txt filter=slow"});
  // Blocks only during the merge, which holds the index lock.
  const smudge = `[ -e .git/index.lock ] && touch ${started}; while [ -e ${started} ] && [ ! -e ${proceed} ]; do sleep 0.1; done; cat`;
  checkout.git("config", "filter.slow.smudge", smudge);
  const controller = new AbortController();
  const run = tobble(["refresh", "--json"], {signal: controller.signal});
  await expect.poll(() => existsSync(started)).toBe(true);
  controller.abort();
  expect(await run).toMatchObject({cancelled: true, code: null});

  checkout.write({"../home/proceed": ""});
  await expect.poll(() => checkout.git("rev-parse", "HEAD")).toBe(tip);
  expect(checkout.git("status", "--porcelain")).toBe("");
});

test("reports why it could not refresh, and not-connected only for a repository without a project", async () => {
  const {checkout, hang, setSsh, refresh} = setUp();
  hang();
  expect(await refresh({TOBBLE_REFRESH_FETCH_SECONDS: "0.2"})).toMatchObject({ok: false, reason: "slow"});
  setSsh("echo 'Permission denied (publickey).' >&2; exit 255");
  expect(await refresh()).toMatchObject({ok: false, reason: "auth"});
  checkout.git("remote", "remove", "origin");
  expect(await refresh()).toMatchObject({ok: false, reason: "no-origin"});
  checkout.git("config", "--unset", "tobble.project");
  expect(await refresh()).toMatchObject({ok: false, reason: "not-connected"});
  checkout.write({".git": null});
  expect(await refresh()).toMatchObject({ok: false, reason: "not-repository"});
});
