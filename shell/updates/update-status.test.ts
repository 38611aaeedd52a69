import {expect, test} from "vitest";
import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import {presentUpdates} from "./update-status.ts";

const native = (state: Partial<NativeUpdateState>): NativeUpdateState => ({
  status: "idle",
  version: "1.0.0",
  channel: "beta",
  message: "",
  ...state,
});
const renderer = (state: Partial<InterfaceUpdateState>): InterfaceUpdateState => ({
  status: "idle",
  version: null,
  appVersion: "1.0.0",
  message: "",
  ...state,
});

test.each([
  ["nothing published", null, null, ["Check for updates…", true, false, false, null]],
  [
    "an application download",
    native({status: "downloading", percent: 41.6}),
    renderer({}),
    ["Downloading update… 42%", false, false, false, expect.closeTo(0.416)],
  ],
  [
    "an interface download",
    native({}),
    renderer({status: "downloading"}),
    ["Downloading interface update… 0%", false, false, false, 0],
  ],
  [
    "a check beside a download",
    native({status: "downloading", percent: 41.6}),
    renderer({status: "checking"}),
    ["Checking for updates…", false, false, false, expect.closeTo(0.416)],
  ],
  [
    "a staged interface",
    native({}),
    renderer({status: "staged"}),
    ["Check for updates…", true, false, true, null],
  ],
  [
    "both ready: the application goes first",
    native({status: "ready"}),
    renderer({status: "staged"}),
    ["Check for updates…", true, true, false, null],
  ],
])("%s", (_name, application, interfaceState, shown) => {
  const {menu, progress} = presentUpdates(application, interfaceState);
  expect([menu.checkLabel, menu.checkEnabled, menu.installVisible, menu.applyVisible, progress]).toEqual(
    shown,
  );
});
