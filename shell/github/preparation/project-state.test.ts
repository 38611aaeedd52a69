import {expect, test} from "vitest";
import {testWorkshop} from "#shell/git/testing/test-workshop.ts";
import {exportIdentity, exportProject} from "./project-state.ts";

test("a project's identity depends on its contents and refs, not on the index", async () => {
  const {repository, home: scratch} = testWorkshop();
  const {path: folder, write, git} = repository("engine", {"a.txt": "a"});
  const {signal} = new AbortController();
  let exports = 0;
  const identity = async () =>
    exportIdentity(await exportProject({folder, scratch, signal}, `export-${exports++}`));
  write({"a.txt": "b"});
  const original = await identity();

  git("add", "a.txt");
  expect(await identity()).toBe(original);
  git("branch", "other");
  const branched = await identity();
  expect(branched).not.toBe(original);
  write({"a.txt": "c"});
  expect(await identity()).not.toBe(branched);
});
