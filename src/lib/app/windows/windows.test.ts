import {expect, test, vi} from "vitest";
import type {WindowsState} from "#shared/bridge/windows.ts";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {signalRoom, stretchPollInterval, subscribeRoomSignal} from "./background-polling.ts";
import {createWindowClaimsStore, normalizeWindowsState} from "./window-claims.ts";

test.each([
  [null, 0, []],
  [{count: 2.5, claims: "none"}, 0, []],
  [{count: 3, claims: []}, 3, []],
  [
    {
      count: 0,
      claims: [
        {projectId: "a", visible: false},
        {projectId: "a"},
        {projectId: "b", visible: "no"},
        {projectId: "not/an id"},
        null,
      ],
    },
    2,
    [
      {projectId: "a", visible: false},
      {projectId: "b", visible: true},
    ],
  ],
])("normalizes the IPC payload %j", (value, count, claims) => {
  expect(normalizeWindowsState(value)).toEqual({count, claims});
});

/** A fake bridge whose responses the test settles. */
function openShell(offers: ShellBridge = {}) {
  const first = Promise.withResolvers<WindowsState>();
  let push = (_state: WindowsState) => {};
  const shell: ShellBridge = {
    windows: () => first.promise,
    onWindowsChanged: listener => {
      push = listener;
      return () => undefined;
    },
    ...offers,
  };
  const store = createWindowClaimsStore(() => shell);
  const listener = vi.fn();
  store.subscribe(listener);
  return {
    store,
    listener,
    respond: first.resolve,
    fail: first.reject,
    push: (state: WindowsState) => push(state),
  };
}
const held = (projectId: string, visible = true): WindowsState => ({
  count: 1,
  claims: [{projectId, visible}],
});

test("a pushed state wins over the initial response, and only changes notify", async () => {
  const {store, listener, respond, push} = openShell();
  expect(store.loaded()).toBe(false);
  push(held("a"));
  respond(held("old"));
  await Promise.resolve();
  push(held("a"));
  expect(store.heldElsewhere("a")).toEqual({projectId: "a", visible: true});
  expect(listener).toHaveBeenCalledOnce();
  push(held("a", false));
  expect(listener).toHaveBeenCalledTimes(2);
  expect([store.loaded(), store.active(), store.heldElsewhere("old"), store.heldElsewhere("")]).toEqual([
    true,
    true,
    undefined,
    undefined,
  ]);
});

test.each<[string, (shell: ReturnType<typeof openShell>) => void]>([
  ["that rejects the request", ({fail}) => fail(new Error("Untrusted window"))],
  ["with a single window", ({respond}) => respond({count: 0, claims: []})],
])("finishes loading with a shell %s", async (_, settle) => {
  const shell = openShell();
  const {store, listener} = shell;
  settle(shell);
  await expect.poll(() => listener).toHaveBeenCalledOnce();
  expect([store.loaded(), store.get()]).toEqual([true, {count: 0, claims: []}]);
});

test("the shell arbitrates claims, and a failed call never locks the user out", async () => {
  const openProjectWindow = vi.fn(async () => "opened" as const);
  const claimWindowProject = vi.fn(async () => ({ok: false}));
  const {store, push} = openShell({openProjectWindow, claimWindowProject});
  expect(store.supported()).toBe(true);
  expect(await store.claim("a")).toBe(false);
  claimWindowProject.mockRejectedValueOnce(new Error());
  expect(await store.claim(null)).toBe(true);
  expect(await store.open("a")).toBe("opened");
  expect(await store.open("not an id")).toBeUndefined();
  expect(store.showIfHeld("a")).toBe(false);
  push(held("a"));
  openProjectWindow.mockRejectedValueOnce(new Error());
  expect(store.showIfHeld("a")).toBe(true);
  expect(await store.focusRecent()).toBe(false);
});

test("a browser page is the only window", async () => {
  const store = createWindowClaimsStore(() => undefined);
  store.start();
  expect([store.supported(), store.active(), store.loaded(), store.showIfHeld("a")]).toEqual([
    false,
    false,
    true,
    false,
  ]);
  expect([await store.claim("a"), await store.open("a"), await store.focusRecent()]).toEqual([
    true,
    undefined,
    false,
  ]);
});

test("stretches poll intervals while another window has focus", () => {
  const intervals = (isActive: boolean, hasFocus: boolean) =>
    [1_500, 30_000].map(ms => stretchPollInterval(ms, {active: () => isActive}, () => hasFocus));
  expect(intervals(true, false)).toEqual([20_000, 30_000]);
  expect(intervals(true, true)).toEqual([1_500, 30_000]);
  expect(intervals(false, false)).toEqual([1_500, 30_000]);
});

test("a signal reaches the project's current subscribers", () => {
  const notified: string[] = [];
  const late = () => notified.push("late");
  const stops = [
    subscribeRoomSignal("a", kind => {
      notified.push(`first ${kind}`);
      stops.push(subscribeRoomSignal("a", late));
    }),
    subscribeRoomSignal("b", () => notified.push("b")),
  ];
  signalRoom("a", "focus");
  expect(notified).toEqual(["first focus"]);
  for (const stop of stops) stop();
  signalRoom("a", "activity");
  expect(notified).toHaveLength(1);
});
