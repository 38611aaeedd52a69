import {expect, test} from "vitest";
import {createTestStorage} from "#src/lib/storage/testing/fake-storage.ts";
import {
  type ImportedCheckouts,
  importedCheckoutsStore,
  linkedRoomFor,
  newEntry,
  reconcileCompletedUploads,
  withEntry,
} from "./imported-checkouts.ts";
import {REPOSITORY} from "./testing/import-fixtures.ts";

const entry = newEntry("room", "https://service.test");
const read = (text: string) =>
  importedCheckoutsStore(
    createTestStorage({"orbelle:user:ada:imported-checkouts-v2": text}).area,
    "ada",
  ).read();

test("drops a bad entry whole, and a bad conversion or link alone", () => {
  const githubConversion = {
    attemptId: "a",
    repository: REPOSITORY,
    state: "complete",
    commit: "0".repeat(40),
  };
  const entries = {
    "/kept": {...entry, githubConversion, githubPendingLink: {repositoryId: 0}, extra: 1},
    "/undated": {...entry, importedAt: "soon"},
    "": entry,
  };
  expect(read(JSON.stringify({version: 2, entries})).entries).toEqual({"/kept": entry});
  for (const text of ["{", JSON.stringify({version: 1, entries})]) expect(read(text).entries).toEqual({});
});

test("keeps the 200 most recently imported folders", () => {
  let record: ImportedCheckouts = {version: 2, entries: {}};
  for (let time = 201; time > 0; time--)
    record = withEntry(record, `/${time}`, {...entry, importedAt: new Date(time).toISOString()});
  expect([Object.keys(record.entries).length, record.entries["/1"]]).toEqual([200, undefined]);
});

test("a folder is linked only on its own service and while the account has the project", () => {
  const record: ImportedCheckouts = {version: 2, entries: {"/a": entry}};
  expect(linkedRoomFor(record, "/a", entry.serverUrl, null)).toBe("room");
  expect(linkedRoomFor(record, "/a", `${entry.serverUrl}/`, null)).toBeUndefined();
  expect(linkedRoomFor(record, "/a", entry.serverUrl, new Set())).toBeUndefined();
});

test.for([
  ["its project", "first", ["first"], true],
  ["its project, which the account has lost", "first", [], true],
  ["a later project", "second", ["first", "second"], true],
  ["another account's project", "second", ["second"], undefined],
  ["a lost project", "lost", ["first"], false],
] as const)(
  "a finished upload of a folder that the record links to %s",
  ([, roomId, roomIds, wasRecorded]) => {
    const serviceOrigin = entry.serverUrl;
    const record: ImportedCheckouts = {version: 2, entries: {"/a": {...entry, roomId}}};
    const summary = {
      importId: "import",
      stage: "complete",
      roomId: "first",
      serviceOrigin,
      checkoutPath: "/a",
      name: "a",
      updatedAt: "",
      completedBytes: 1,
      totalBytes: 1,
    } as const;
    const {map, acknowledge} = reconcileCompletedUploads(
      record,
      [summary],
      serviceOrigin,
      new Set(roomIds),
      entry.importedAt,
    );
    expect(acknowledge).toEqual(wasRecorded === undefined ? [] : [{importId: "import", wasRecorded}]);
    expect(map.entries["/a"]?.roomId).toBe(wasRecorded === false ? "first" : roomId);
  },
);
