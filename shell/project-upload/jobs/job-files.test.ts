/*
 * Checks how import jobs are settled, read, found and swept in real folders, and how export errors
 * are mapped. Most tests create a job with `createExportedJob`, run one operation and compare both
 * its result and what is left on disk. Ages come from shifted clocks and folder times, so nothing
 * has to wait.
 */
import {existsSync} from "node:fs";
import {mkdir, readdir, rename, stat, symlink, utimes, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {expect, test} from "vitest";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {importError} from "../import-errors.ts";
import {createExportedJob, type ExportedJobOptions} from "../testing/exported-jobs.ts";
import {exportFailure} from "./job-export.ts";
import {
  findImportJob,
  readImportState,
  settleImportJob,
  verifyLocalParts,
  writeImportState,
} from "./job-files.ts";
import {sweepImportJobs} from "./job-sweep.ts";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

test("keeps the parts only when a job pauses, and never recreates a cancelled job's folder", async () => {
  const root = testFolder();
  // Settles a fresh job and returns its stage with the number of entries left in its folder. The
  // state is read back from disk to show that the returned one was really written.
  const filesAfter = async (outcome: Parameters<typeof settleImportJob>[1]) => {
    const job = await createExportedJob(root);
    const state = await settleImportJob(job, outcome, Date.now);
    expect(await readImportState(job.directory)).toEqual(state);
    expect((await stat(join(job.directory, "state.json"))).mode & 0o777).toBe(0o600);
    return [state?.stage, (await readdir(job.directory)).length];
  };
  // One remaining entry is the state file alone; three are the state file and two parts. The stage
  // follows the error's retryable flag, so NETWORK pauses and INTEGRITY fails.
  expect(await filesAfter({ok: true, value: {roomId: "room"}})).toEqual(["complete", 1]);
  expect(await filesAfter({ok: false, error: importError("NETWORK")})).toEqual(["paused", 3]);
  expect(await filesAfter({ok: false, error: importError("INTEGRITY")})).toEqual(["failed", 1]);

  const job = await createExportedJob(root);
  expect(await settleImportJob(job, {ok: false, error: importError("CANCELLED")}, Date.now)).toBe(null);
  // The job object still holds its old state, as it would for a write that was already under way.
  // The write fails because it may not create the folder.
  await expect(writeImportState(job.directory, job.state)).rejects.toThrow("ENOENT");
  expect(existsSync(job.directory)).toBe(false);
});

test("does not follow a symlink to a part or a state file", async () => {
  const {directory, state} = await createExportedJob(testFolder());
  // The untouched job has to pass first, otherwise the failure below would not prove anything
  // about symlinks.
  expect(await verifyLocalParts(directory, state)).toBe(null);
  for (const name of ["history.bundle", "state.json"]) {
    // The link leads to the same bytes under a new name, so the content stays valid and only the
    // link itself can be the reason for a refusal.
    await rename(join(directory, name), join(directory, `real-${name}`));
    await symlink(`real-${name}`, join(directory, name));
  }
  expect(await verifyLocalParts(directory, state)).toMatchObject({code: "INTEGRITY"});
  expect(await readImportState(directory)).toBe(null);
});

test("finds a job by its state file, under its current and previous ids", async () => {
  const root = testFolder();
  const [importId, previous] = [crypto.randomUUID(), crypto.randomUUID()];
  const job = await createExportedJob(root, {importId, previousImportIds: [previous]});
  expect(await findImportJob(root, importId)).toEqual(job);
  // No folder bears the previous id, so this lookup falls through to the scan of all jobs.
  expect(await findImportJob(root, previous)).toEqual(job);
  expect(await findImportJob(root, crypto.randomUUID())).toBe(null);
});

test("sweeps jobs by stage and age, keeping three unfinished ones and those in use", async () => {
  const root = testFolder();
  const time = Date.now();
  const create = async (age: number, options: ExportedJobOptions) =>
    (await createExportedJob(root, {time: time - age, ...options})).state.importId;
  // An export that is not in use expires at any age, so only the `keep` set saves this job.
  const inUse = await create(9 * DAY, {stage: "exporting"});
  // The ages sit just inside the limits: 59 minutes of the hour for a failed job, and 29 of 30
  // days for a complete one.
  const kept = [
    inUse,
    await create(59 * MINUTE, {stage: "failed"}),
    await create(29 * DAY, {stage: "complete"}),
    ...(await Promise.all([1, 2, 3].map(age => create(age, {stage: "paused"})))),
  ];
  // The uploading job is far from stale, but at 4 ms it is the fourth newest unfinished job, after
  // the paused ones at 1, 2 and 3 ms, and only three are kept.
  const swept = [
    await create(0, {stage: "exporting"}),
    await create(61 * MINUTE, {stage: "failed"}),
    await create(31 * DAY, {stage: "complete"}),
    await create(4, {stage: "uploading"}),
  ];
  const {removed} = await sweepImportJobs(root, {now: () => time, keep: new Set([inUse])});
  expect(removed.map(job => job.importId).sort()).toEqual(swept.sort());
  expect((await readdir(root)).sort()).toEqual(kept.sort());

  // Without a `keep` set and eight days on, every limit has passed: the paused jobs exceed 7 days
  // and the complete one is 37 days old.
  await sweepImportJobs(root, {now: () => time + 8 * DAY});
  expect(await readdir(root)).toEqual([]);
});

test("sweeps a folder without a valid state only if it is old and holds nothing but import artifacts", async () => {
  const root = testFolder();
  // Ages are in minutes, on either side of the ten-minute grace period.
  for (const [name, age, files] of [
    ["young", 9, []],
    ["empty", 11, []],
    ["artifacts", 11, ["state.json", "state.json.1.tmp", "history.bundle"]],
    ["foreign", 11, ["history.bundle", "notes.txt"]],
  ] as const) {
    await mkdir(join(root, name));
    // A lone brace is not valid JSON, so even the folder with a `state.json` counts as having no
    // state.
    for (const file of files) await writeFile(join(root, name, file), "{");
    // This comes after the writes, since adding a file renews the folder's modification time.
    await utimes(join(root, name), 0, new Date(Date.now() - age * MINUTE));
  }
  await sweepImportJobs(root, {now: Date.now});
  expect((await readdir(root)).sort()).toEqual(["foreign", "young"]);
});

test("keeps the exporter's message, but never an unknown error's", () => {
  // The UNSUPPORTED_ prefix overrides the thrown `retryable: true`, and the line break becomes a
  // space.
  expect(
    exportFailure({code: "UNSUPPORTED_LFS", message: "No\nLFS", path: "a.psd", retryable: true}),
  ).toEqual({
    code: "UNSUPPORTED_LFS",
    message: "No LFS",
    path: "a.psd",
    retryable: false,
  });
  // ENOENT is not an import error code, so its message, which may hold a local path, is dropped.
  expect(exportFailure({code: "ENOENT", message: "/Users/ada/app"})).toEqual(importError("INTERNAL"));
});
