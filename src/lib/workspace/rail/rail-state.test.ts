import {expect, test} from "vitest";
import {computeRailMark} from "./rail-marks.ts";
import {
  addRailProject,
  moveRailProject,
  type ProjectRailState,
  parseProjectRail,
  pruneRail,
} from "./rail-state.ts";

const railOf = (ids: readonly string[]) => parseProjectRail({items: ids.map(id => ({id, name: id}))});
const idsOf = ({items}: ProjectRailState) => items.map(({id}) => id);

test("repairs a stored rail item by item", () => {
  const items = [
    null,
    {id: "../x"},
    {id: "a", name: "n".repeat(201), lastOpenedAt: 5, seenRunEndedAt: "t".repeat(65)},
    {id: "a", name: "again"},
    {id: "b", lastOpenedAt: "5", seenRunEndedAt: null},
  ];
  expect(parseProjectRail({items}).items).toEqual([
    {id: "a", name: "n".repeat(200), lastOpenedAt: 5, lastViewedAt: 5},
    {id: "b", name: "", lastOpenedAt: 0, lastViewedAt: 0, seenRunEndedAt: null},
  ]);
});

test("adding renames in place, and pushes the top item off a full rail", () => {
  const full = railOf(Array.from({length: 64}, (_, index) => `p${index}`));
  expect(addRailProject(full, {id: "p1", name: ""}, 9)).toBe(full);
  expect(addRailProject(full, {id: "p1", name: "New"}, 9).items[1]).toMatchObject({
    name: "New",
    lastOpenedAt: 0,
  });
  expect(idsOf(addRailProject(full, {id: "new", name: ""}, 9))).toEqual([...idsOf(full).slice(1), "new"]);
});

test("moving clamps the index", () => {
  const rail = railOf(["a", "b", "c"]);
  expect([-3, 100].map(index => idsOf(moveRailProject(rail, "b", index)).join(""))).toEqual(["bac", "acb"]);
  expect(moveRailProject(rail, "b", 1)).toBe(rail);
});

test("prunes at exactly 14 days, except projects in use", () => {
  const rail = parseProjectRail({items: [{id: "old"}, {id: "busy"}, {id: "viewed", lastViewedAt: 1}]});
  expect(idsOf(pruneRail(rail, 1_209_600_000, id => id === "busy"))).toEqual(["busy", "viewed"]);
});

test.each([
  [{waitingQuestions: 1, lastRunOutcome: "failed"}, null, "needs-you", "needs-you"],
  [{activeRuns: 1, lastRunOutcome: "error"}, null, "failed", "failed"],
  [{activeRuns: 1}, null, "working", null],
  [{}, "earlier", "finished", null],
  [{lastRunOutcome: "cancelled"}, null, null, null],
  [{lastRunOutcome: "failed"}, "now", null, null],
  [{lastRunOutcome: "failed"}, undefined, null, null],
])("marks %j, last seen %s", (changes, seen, mark, markIfShownElsewhere) => {
  const idle = {
    id: "a",
    activeRuns: 0,
    waitingQuestions: 0,
    lastRunEndedAt: "now",
    lastRunOutcome: "complete",
  };
  const markWhen = (current: boolean, shownElsewhere: boolean) =>
    computeRailMark({...idle, ...changes}, seen, {current, shownElsewhere});
  expect([markWhen(false, false), markWhen(false, true), markWhen(true, false)]).toEqual([
    mark,
    markIfShownElsewhere,
    null,
  ]);
});
