import {statSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test, vi} from "vitest";
import {allowedServiceUrl, configureDesktopIdentity, readConfiguration} from "./configuration.ts";
import {testFolder} from "./files/testing/temporary-folder.ts";

test.each([
  ["https://studio.example/", false, "https://studio.example"],
  ["https://studio.example/base", false, "https://studio.example/base"],
  ["http://localhost:3001", false, "http://localhost:3001"],
  ["http://[::1]:3001", false, "http://[::1]:3001"],
  ["wss://studio.example/collaboration", true, "wss://studio.example/collaboration"],
  ["ws://127.0.0.1:1234/", true, "ws://127.0.0.1:1234"],
  ["http://studio.example", false, null],
  ["http://localhost.studio.example", false, null],
  ["wss://studio.example", false, null],
  ["https://studio.example", true, null],
  ["https://me:secret@studio.example", false, null],
  ["https://studio.example/?", false, null],
  ["https://studio.example/#part", false, null],
  ["studio.example", false, null],
])("validates the service URL %s (socket: %s)", (input, websocket, accepted) => {
  if (accepted) expect(allowedServiceUrl(input, websocket)).toBe(accepted);
  else expect(() => allowedServiceUrl(input, websocket)).toThrow("Service URL must use TLS");
});

test("environment variables override the file's URLs unless empty", () => {
  const file = join(testFolder(), "configuration.json");
  const addresses = {serverUrl: "https://a.example/", collaborationUrl: "wss://a.example/collaboration"};
  writeFileSync(file, JSON.stringify({...addresses, updateUrl: "https://a.example/updates/"}));
  expect(readConfiguration(file, {KIVO_API_URL: "", KIVO_COLLAB_URL: "ws://localhost:9"})).toEqual({
    serverUrl: "https://a.example",
    collaborationUrl: "ws://localhost:9",
    updateUrl: "https://a.example/updates/",
    rendererUpdateKeys: [],
    publicWebOrigin: undefined,
    developmentUrl: null,
  });
  expect(() => readConfiguration(file, {KIVO_API_URL: "http://a.example"})).toThrow("must use TLS");
});

test("the user-data folder is private and also holds the session data", () => {
  const appData = testFolder();
  const app = {setName: vi.fn(), getPath: () => appData, setPath: vi.fn()};
  const directory = configureDesktopIdentity(app);
  expect(directory).toBe(join(appData, "Orbelle"));
  expect(statSync(directory).mode & 0o777).toBe(0o700);
  expect(app.setName).toHaveBeenCalledWith("Orbelle");
  expect(app.setPath.mock.calls).toEqual([
    ["userData", directory],
    ["sessionData", directory],
  ]);
  const chosen = join(appData, "chosen", "deep");
  expect(configureDesktopIdentity(app, chosen)).toBe(chosen);
});
