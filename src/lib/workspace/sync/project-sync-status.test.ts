import {expect, test} from "vitest";
import {
  describeSyncSummary,
  IMPORTED_WORK_BRANCH,
  isBranchRef,
  isSyncStatusCurrent,
  PROJECT_SYNC_STATUS_SCHEMA,
} from "./project-sync-status.ts";
import {testParticipant, testSyncStatus} from "./testing/statuses.ts";

test("branch refs follow Git's rules", () => {
  const invalid = [
    "",
    "a..b",
    "x.lock",
    ".x",
    "a//b",
    "a/",
    "a.",
    "a b",
    "a@{b",
    "a\\b",
    "\ud800",
    "é".repeat(123),
  ];
  const names = [...invalid, "release/1.0", "größe"];
  expect(names.filter(name => isBranchRef(`refs/heads/${name}`))).toEqual(["release/1.0", "größe"]);
});

test("one bad field invalidates the whole status", () => {
  const isValid = (status: unknown) => PROJECT_SYNC_STATUS_SCHEMA.safeParse(status).success;
  expect(isValid(testSyncStatus({participants: [testParticipant()]}))).toBe(true);
  expect(isValid(testSyncStatus({repository: null}))).toBe(false);
  for (const fields of [{branch: IMPORTED_WORK_BRANCH}, {commit: "0".repeat(40)}, {ahead: -1}])
    expect(isValid(testSyncStatus({participants: [testParticipant(fields)]}))).toBe(false);
});

test("a status is current from 30 s before its observation until 60 s after", () => {
  const status = testSyncStatus({checkedAt: 100_000});
  const times = [69_999, 70_000, 160_000, 160_001];
  expect(times.map(now => isSyncStatusCurrent(status, now))).toEqual([false, true, true, false]);
});

test.for([
  [[], "main · no agents observed"],
  [[{ahead: 0, behind: 3}], "main · up to date"],
  [[{ahead: 0}, {behind: 3}], "1 needs attention"],
  [[{}, {behind: 1}, {state: "checks-failed", ahead: 0}], "1 agent working · 2 need attention"],
  [[{}, {commit: null}], "main · status unknown"],
] as const)("summarizes %j as %s", ([participants, summary]) => {
  const status = testSyncStatus({participants: participants.map(fields => testParticipant(fields))});
  expect(describeSyncSummary(status, true, false)).toBe(summary);
});
