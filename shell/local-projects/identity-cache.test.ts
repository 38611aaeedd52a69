import {renameSync, symlinkSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test, vi} from "vitest";
import {createGitWorkshop, type GitWorkshop} from "../git/testing/repositories.ts";
import {createIdentityCache} from "./identity-cache.ts";

let workshop: GitWorkshop;
beforeEach(() => {
  workshop = createGitWorkshop();
  vi.useFakeTimers({toFake: ["Date"]});
});
afterEach(() => {
  vi.useRealTimers();
  workshop.remove();
});

test("reads a repository again only after a change", async () => {
  const {path, git} = workshop.repository("engine", {a: "a"});
  const later = () => vi.setSystemTime(Date.now() + 5000);
  const identify = createIdentityCache();
  const fresh = await identify(path);
  // The next change may leave the same timestamp.
  expect(await identify(path)).not.toBe(fresh);
  later();
  const settled = await identify(path);
  expect(await identify(path)).toBe(settled);

  git("switch", "--quiet", "--create", "fix");
  later();
  expect(await identify(path)).toMatchObject({branch: "fix", tobbleProject: null});
  git("config", "tobble.project", "pond");
  later();
  expect(await identify(path)).toMatchObject({tobbleProject: "pond"});
  const moved = join(workshop.folder, "moved");
  renameSync(path, moved);
  symlinkSync(moved, path);
  expect(await identify(path)).toMatchObject({path: moved});
});
