import {expect, test, vi} from "vitest";
import {createFakeBridge} from "#shell/bridge/testing/fake-bridge.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {startFeatures} from "./start-features.ts";

function start({serviceUrl = "https://a.example", isChild = false}) {
  const directory = testFolder();
  return startFeatures({
    runtime: {
      app: {isPackaged: false, getVersion: () => "1.0.0"},
      dialog: {showOpenDialog: vi.fn()},
      net: {isOnline: () => true},
      powerSaveBlocker: {start: vi.fn(), stop: vi.fn()},
      shell: {openExternal: vi.fn(), showItemInFolder: vi.fn()},
    },
    profile: {windowId: "main", isChild, baseDirectory: directory, userDataDirectory: directory},
    serviceUrl,
    channels: {handlers: createFakeBridge().handlers, trusted: () => true},
    getOwner: () => "owner",
    broadcast: () => {},
    getWindow: () => null,
    isStopping: () => false,
  });
}

test("Connect runs only in the primary process, and the brokers also require HTTPS without a path", () => {
  const running = (options: Parameters<typeof start>[0]) => {
    const {memory, github, tobble} = start(options);
    return [memory, github, tobble.connect].map(feature => feature !== undefined);
  };
  expect(running({})).toEqual([true, true, true]);
  expect(running({serviceUrl: "http://localhost:3001"})).toEqual([false, false, true]);
  expect(running({serviceUrl: "https://a.example/lumora"})).toEqual([false, false, true]);
  expect(running({isChild: true})).toEqual([false, false, false]);
});
