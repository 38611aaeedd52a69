import {expect, test, vi} from "vitest";
import type {SessionBundle} from "#shared/service/records.ts";
import {testMessage, testRoom} from "#src/testing/records.ts";
import {
  projectCycleOrder,
  projectShortcutFromKey,
  railProjectForDigit,
  railShortcutLabel,
} from "./project-shortcuts.ts";
import {createProjectSwitcher, type ProjectSwitcherOptions} from "./project-switcher.ts";
import {createRecentCycle} from "./recent-cycle.ts";
import {readRecentProjects, recordRecentProject} from "./recent-projects.ts";

const bundle = (id: string): SessionBundle => ({
  room: testRoom({id, name: `Project ${id}`}),
  member: {id: "ada", name: "Ada", role: "owner"},
  token: "token",
  inviteCode: "",
});

/** A window on project "old" whose open requests the test settles. */
function openWindow(change: Partial<ProjectSwitcherOptions> = {}) {
  const steps: string[] = [];
  const opens = new Map<string, PromiseWithResolvers<SessionBundle>>();
  let current = "old";
  const switcher = createProjectSwitcher({
    loading: id => void steps.push(`loading ${id}`),
    open: (id, signal) => {
      const open = Promise.withResolvers<SessionBundle>();
      opens.set(id, open);
      signal.addEventListener("abort", () => open.reject(signal.reason));
      return open.promise;
    },
    navigate: action => action(),
    claim: async id => {
      steps.push(`claim ${id}`);
      return true;
    },
    current: () => current,
    commit: ({room}) => {
      steps.push(`commit ${room.id}`);
      current = room.id;
    },
    failed: (id, error) => void steps.push(`failed ${id}: ${error instanceof Error ? error.message : ""}`),
    ...change,
  });
  return {
    ...switcher,
    steps,
    opened: (id: string) => opens.get(id)?.resolve(bundle(id)),
    refused: (id: string) => opens.get(id)?.reject(new Error("Gone")),
  };
}

test("claims a project before showing it, and the latest switch wins", async () => {
  const {switchTo, opened, steps, pending} = openWindow();
  const [first, second] = [switchTo("a"), switchTo("b")];
  expect(pending()).toBe(true);
  opened("a");
  opened("b");
  expect(await Promise.all([first, second])).toEqual(["superseded", "switched"]);
  expect(steps).toEqual(["loading a", "loading b", "claim b", "commit b", "loading null"]);
  expect(pending()).toBe(false);
});

test("only the latest switch reports a failure", async () => {
  const {switchTo, refused, steps, cancel} = openWindow();
  const failing = switchTo("a");
  refused("a");
  expect(await failing).toBe("failed");
  const cancelled = switchTo("b");
  cancel();
  expect(await cancelled).toBe("superseded");
  expect(steps).toEqual(["loading a", "loading null", "failed a: Gone", "loading b", "loading null"]);
});

test.each<[string, Partial<ProjectSwitcherOptions>, string, string[]]>([
  ["another window shows it", {shownElsewhere: () => true}, "shown", ["loading null"]],
  ["another window claims it first", {claim: async () => false}, "shown", ["loading a", "loading null"]],
  ["the user stays", {navigate: async () => undefined}, "cancelled", ["loading a", "loading null"]],
  ["the account changed", {stillValid: () => false}, "cancelled", ["loading a", "loading null"]],
  [
    "the new project cannot be shown",
    {commit: () => Promise.reject(new Error("broken"))},
    "failed",
    ["loading a", "claim a", "claim old", "loading null", "failed a: broken"],
  ],
])("when %s, this window keeps its project", async (_, change, result, steps) => {
  const window = openWindow(change);
  const switched = window.switchTo("a");
  window.opened("a");
  expect(await switched).toBe(result);
  expect(window.steps).toEqual(steps);
});

test("a switch that is superseded after its claim releases the project", async () => {
  const claims: (string | null)[] = [];
  const {switchTo, opened, cancel} = openWindow({
    claim: async id => {
      claims.push(id);
      if (id === "a") cancel();
      return true;
    },
  });
  const switched = switchTo("a");
  opened("a");
  expect(await switched).toBe("superseded");
  expect(claims).toEqual(["a", "old"]);
});

test("maps physical keys to project shortcuts on the desktop", () => {
  const press = (keys: string, change: object = {}, mac = true) => {
    const [key = "", ...modifiers] = keys.split("+").toReversed();
    return projectShortcutFromKey(
      {
        key,
        code: /^\d$/.test(key) ? `Digit${key}` : `Key${key}`,
        keyCode: 0,
        repeat: false,
        isComposing: false,
        altKey: modifiers.includes("alt"),
        ctrlKey: modifiers.includes("ctrl"),
        metaKey: modifiers.includes("cmd"),
        shiftKey: modifiers.includes("shift"),
        ...change,
      },
      {desktop: true, mac, modalOpen: false, ...change},
    );
  };
  expect(press("cmd+2")).toEqual({kind: "digit", digit: 2});
  expect(press("ctrl+2", {}, false)).toEqual({kind: "digit", digit: 2});
  expect(press("ctrl+Tab")).toEqual({kind: "cycle", direction: 1});
  expect(press("ctrl+shift+Tab", {}, false)).toEqual({kind: "cycle", direction: -1});
  expect(press("cmd+shift+O")).toEqual({kind: "switcher"});
  for (const keys of [
    "2",
    "cmd+0",
    "ctrl+2",
    "cmd+ctrl+2",
    "cmd+alt+2",
    "cmd+shift+2",
    "cmd+O",
    "cmd+ctrl+Tab",
  ])
    expect(press(keys)).toBeNull();
  for (const change of [
    {desktop: false},
    {modalOpen: true},
    {repeat: true},
    {isComposing: true},
    {keyCode: 229},
  ])
    expect(press("cmd+2", change)).toBeNull();
});

test("digits select rail positions, and 9 selects the last", () => {
  const items = Array.from({length: 12}, (_, index) => ({id: `p${index + 1}`}));
  expect([1, 8, 9, 0, 1.5].map(digit => railProjectForDigit(items, digit))).toEqual([
    "p1",
    "p8",
    "p12",
    undefined,
    undefined,
  ]);
  expect(railProjectForDigit(items.slice(0, 3), 4)).toBeUndefined();
  expect([0, 7, 8, 11].map(index => railShortcutLabel(index, 12))).toEqual(["⌘1", "⌘8", undefined, "⌘9"]);
});

test("cycles in most-recently-used order, skipping other windows' projects", () => {
  const items = [
    {id: "old", lastOpenedAt: 1},
    {id: "here", lastOpenedAt: 2},
    {id: "elsewhere", lastOpenedAt: 9},
    {id: "newer", lastOpenedAt: 3},
    {id: "recent", lastOpenedAt: 0},
  ];
  const order = (current: string | null) =>
    projectCycleOrder(items, ["gone", "recent", "elsewhere"], current, id => id === "elsewhere");
  expect(order("here")).toEqual(["here", "recent", "newer", "old"]);
  expect(order("elsewhere")).toEqual(["elsewhere", "recent", "newer", "here", "old"]);
  expect(order(null)).toEqual(["recent", "newer", "here", "old"]);
});

test("a held cycle highlights and selects on release; without the rail the first press selects", () => {
  const cycle = createRecentCycle();
  const order = ["here", "a", "b"];
  const press = (direction: 1 | -1, holding: boolean, projects = order) =>
    cycle.press(direction, projects, "here", holding);
  const highlights = [1, 1, 1, -1].map(direction => {
    press(direction === 1 ? 1 : -1, true);
    return cycle.highlighted;
  });
  expect(highlights).toEqual(["a", "b", "here", "b"]);
  expect([cycle.active, cycle.release(), cycle.active, cycle.highlighted]).toEqual([true, "b", false, null]);
  press(-1, true);
  expect(cycle.highlighted).toBe("b");
  cycle.cancel();
  expect(cycle.release()).toBeNull();

  expect([press(1, false), press(1, false), cycle.active]).toEqual(["a", null, false]);
  expect(cycle.release()).toBeNull();
  expect(press(-1, false)).toBe("b");
  cycle.release();
  expect(press(1, true, ["here"])).toBeNull();
  expect(cycle.active).toBe(false);
  expect(press(-1, false, ["a"])).toBe("a");
});

test("opening a project moves it to the front of the recent list", () => {
  const values = new Map<string, string>();
  vi.stubGlobal("localStorage", {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => values.set(key, value),
  });
  const [a, b] = [bundle("a"), bundle("b")];
  recordRecentProject({
    ...a,
    room: {...a.room, createdAt: "2026-01-02T00:00:00Z", messages: [testMessage()]},
  });
  recordRecentProject({...b, member: {...b.member, role: ""}, room: {...b.room, messages: [testMessage()]}});
  recordRecentProject({
    ...a,
    room: {...a.room, createdAt: "2025-01-02T00:00:00Z", messages: [testMessage()]},
  });
  const updatedAt = testMessage().createdAt;
  expect(readRecentProjects()).toEqual([
    {id: "a", name: "Project a", role: "owner", updatedAt},
    {id: "b", name: "Project b", role: "editor", updatedAt},
  ]);
  values.set("orbelle:signed-out:recent-projects", '{"not":"a list"}');
  expect(readRecentProjects()).toEqual([]);
  vi.unstubAllGlobals();
});
