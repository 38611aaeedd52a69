import {expect, test} from "vitest";
import {renderHook} from "vitest-browser-react";
import {setProjectArchived} from "#src/lib/storage/archived-projects.ts";
import {patchPreferences} from "#src/lib/storage/preference-records.ts";
import {signIn} from "#src/testing/render-signed-in.tsx";
import {type ProjectRailInputs, useProjectRail} from "./use-project-rail.ts";

const projects = (ids: string) => [...ids].map(id => ({id, name: id}));
const storeRail = (ids: string) => patchPreferences("ada", "project-rail", "device", {items: projects(ids)});
const finishedAt = (id: string, lastRunEndedAt: string) => ({
  id,
  activeRuns: 0,
  waitingQuestions: 0,
  lastRunEndedAt,
  lastRunOutcome: "complete",
});

async function renderRail(initial: Partial<ProjectRailInputs> = {}) {
  signIn();
  const defaults = {
    accountId: "ada",
    currentId: "a",
    recent: () => [],
    windows: {count: 0, claims: []},
    windowsLoaded: true,
  };
  const hook = await renderHook((changes?: Partial<ProjectRailInputs>) =>
    useProjectRail({...defaults, ...initial, ...changes}),
  );
  const rail = () => hook.result.current;
  return {
    ...hook,
    rail,
    ids: () =>
      rail()
        .items.map(({id}) => id)
        .join(""),
  };
}

test("seeds six projects once, and merges with other windows' writes", async () => {
  const {rail, ids, act} = await renderRail();
  await act(() => rail().seed(projects("abcdefg")));
  expect(ids()).toBe("abcdef");

  storeRail("ba");
  await act(() => rail().seed(projects("xyz")));
  await act(() => rail().add({id: "c", name: "c"}));
  expect(ids()).toBe("bac");

  storeRail("cb");
  await act(() => window.dispatchEvent(new StorageEvent("storage")));
  expect(ids()).toBe("cb");
});

test("an archived project leaves the rail, the open one only after it is left", async () => {
  const {rail, ids, act, rerender} = await renderRail({recent: () => projects("abc")});
  await act(() => ["a", "b"].map(id => setProjectArchived("ada", id, true)));
  expect(ids()).toBe("ac");
  await rerender({currentId: "c"});
  await act(() => rail().view("a"));
  expect(ids()).toBe("c");
});

test("marks only runs that ended while the user was away", async () => {
  const {rail, rerender} = await renderRail({recent: () => projects("ab")});
  const marks = () => [...rail().marks.values()];
  await rerender({ownProjects: [finishedAt("a", "1"), finishedAt("b", "1")]});
  expect(marks()).toEqual([null, null]);

  const ownProjects = [finishedAt("a", "2"), finishedAt("b", "2")];
  await rerender({ownProjects});
  await rerender({ownProjects, currentId: null});
  expect(marks()).toEqual([null, "finished"]);

  await rerender({ownProjects, currentId: "b"});
  await rerender({ownProjects, currentId: null});
  expect(marks()).toEqual([null, null]);
});

test("prunes once the party state and the window claims are known", async () => {
  storeRail("abcd");
  const {ids, rerender} = await renderRail();
  const ownProjects = [{...finishedAt("b", "1"), activeRuns: 1}];
  await rerender({ownProjects, windowsLoaded: false});
  expect(ids()).toBe("abcd");
  await rerender({ownProjects, windows: {count: 1, claims: [{projectId: "c", visible: false}]}});
  expect(ids()).toBe("abc");
});
