/*
 * Tests the stored record of imported folders: what a read discards, how many entries are kept,
 * when a folder counts as linked, and how finished uploads are merged in. Most cases vary one
 * shared entry by spreading it, and reads go through a fake storage area.
 */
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
/**
 * Has no createdAt, so it can never count as newer than an entry that is already in the record.
 */
const FINISHED_UPLOAD = {
  importId: "import",
  stage: "complete",
  roomId: "first",
  serviceOrigin: entry.serverUrl,
  checkoutPath: "/a",
  name: "a",
  updatedAt: "",
  completedBytes: 1,
  totalBytes: 1,
} as const;
/**
 * Feeds raw text through the store, so that parsing and validation both run. The key has to match
 * the one the store builds for this account.
 */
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
  // A repositoryId of 0 fails the positive check, which costs only the link, and the unknown key
  // is stripped. An unreadable importedAt is not lenient, so it costs the whole entry.
  const entries = {
    "/kept": {...entry, githubConversion, githubPendingLink: {repositoryId: 0}, extra: 1},
    "/undated": {...entry, importedAt: "soon"},
    "": entry,
  };
  expect(read(JSON.stringify({version: 2, entries})).entries).toEqual({"/kept": entry});
  // The first text fails in JSON.parse and the second fails the version check; both read as an
  // empty record, not as an error.
  for (const text of ["{", JSON.stringify({version: 1, entries})]) expect(read(text).entries).toEqual({});
});

test("keeps the 200 most recently imported folders", () => {
  let record: ImportedCheckouts = {version: 2, entries: {}};
  // Adds the newest first, so "/1" is written last but is the oldest. Eviction by insertion order
  // would keep it and fail the test.
  for (let time = 201; time > 0; time--)
    record = withEntry(record, `/${time}`, {...entry, importedAt: new Date(time).toISOString()});
  expect([Object.keys(record.entries).length, record.entries["/1"]]).toEqual([200, undefined]);
});

test("a folder is linked only on its own service and while the account has the project", () => {
  const record: ImportedCheckouts = {version: 2, entries: {"/a": entry}};
  const folder = {path: "/a"};
  expect(linkedRoomFor(record, folder, entry.serverUrl, null)).toBe("room");
  // Service addresses are compared as plain text here, so a trailing slash is enough to break the
  // link.
  expect(linkedRoomFor(record, folder, `${entry.serverUrl}/`, null)).toBeUndefined();
  // An empty set means that the account has no projects, whereas null above skips that check.
  expect(linkedRoomFor(record, folder, entry.serverUrl, new Set())).toBeUndefined();
});

test("a finished upload of the folder that now is at the path replaces the former folder's project", () => {
  const [before, replaced, after] = [1, 2, 3].map(time => new Date(time).toISOString());
  const record: ImportedCheckouts = {version: 2, entries: {"/a": {...entry, importedAt: before ?? ""}}};
  // This folder has been at the path only since time 2, so the entry from time 1 belongs to its
  // predecessor. The upload from time 3 is newer than that entry and replaces it, although the
  // account still has "room".
  const present = {path: "/a", presence: [{from: Date.parse(replaced ?? "")}]};
  expect(linkedRoomFor(record, present, entry.serverUrl, null)).toBeUndefined();
  const upload = {...FINISHED_UPLOAD, roomId: "second", createdAt: after};
  const rooms = new Set(["room", "second"]);
  const {map} = reconcileCompletedUploads(record, [upload], entry.serverUrl, rooms, "");
  expect(linkedRoomFor(map, present, entry.serverUrl, null)).toBe("second");
});

// The columns are the title, the project in the record, the account's projects and the expected
// wasRecorded. Undefined means that the upload is skipped and not acknowledged at all.
test.for([
  ["its project", "first", ["first"], true],
  ["its project, which the account has lost", "first", [], true],
  ["a later project", "second", ["first", "second"], true],
  ["another account's project", "second", ["second"], undefined],
  ["a lost project", "lost", ["first"], false],
] as const)(
  "a finished upload of a folder that the record links to %s",
  ([, roomId, roomIds, wasRecorded]) => {
    const record: ImportedCheckouts = {version: 2, entries: {"/a": {...entry, roomId}}};
    const {map, acknowledge} = reconcileCompletedUploads(
      record,
      [FINISHED_UPLOAD],
      entry.serverUrl,
      new Set(roomIds),
      entry.importedAt,
    );
    expect(acknowledge).toEqual(wasRecorded === undefined ? [] : [{importId: "import", wasRecorded}]);
    // The entry changes only where false is expected, because there the account no longer has the
    // recorded project.
    expect(map.entries["/a"]?.roomId).toBe(wasRecorded === false ? "first" : roomId);
  },
);
