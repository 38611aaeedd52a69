import {expect, test, vi} from "vitest";
import {isAccountWindowState} from "./app/windows/account-window-state.ts";
import {isObjectValue} from "./bridge.ts";
import {hasHistoryArchiveBridge, isProjectUploadBusy} from "./lobby/local-import/import-bridge.ts";
import {errorText} from "./service/api.ts";

test("strips Electron's IPC prefix from a shell error", () => {
  const read = (message: string) => errorText(new Error(message));
  expect(read("Error invoking remote method 'kivo:window:new': Error: Close a window first.")).toBe(
    "Close a window first.",
  );
  expect(read("Error invoking remote method 'kivo:window:new': Close a window first.")).toBe(
    "Close a window first.",
  );
  expect([read(""), errorText("text")]).toEqual(Array(2).fill("That didn’t work. Please try again."));
});

test("validates bridge methods and payloads before use", async () => {
  expect([isObjectValue([]), isObjectValue(null)]).toEqual([true, false]);
  const state = {windowId: "main", isPrimaryWindow: true, developmentMode: false, canUseTestAccounts: true};
  expect([state, {...state, developmentMode: "true"}, null].map(isAccountWindowState)).toEqual([
    true,
    false,
    false,
  ]);

  const call = vi.fn();
  const archive = {listProjectHistoryArchive: call, readProjectHistoryArchive: call, discoverProjects: call};
  expect([archive, {...archive, discoverProjects: 1}, null, call].map(hasHistoryArchiveBridge)).toEqual([
    true,
    false,
    false,
    false,
  ]);
  const busy = (answer: () => Promise<boolean>) => isProjectUploadBusy({projectUploadsBusy: answer});
  expect(
    await Promise.all([
      busy(async () => true),
      busy(() => Promise.reject(new Error())),
      isProjectUploadBusy({}),
      isProjectUploadBusy(null),
    ]),
  ).toEqual([true, false, false, false]);
});
