import {ReviewError, type ReviewErrorCode} from "#shell/git/review-errors.ts";
import {serveWork} from "#shell/threads/work-thread.ts";
import {assertUntouched, inspectFiles} from "../snapshot/file-inspection.ts";
import {countChanges} from "./change-counts.ts";
import {readGitFiles} from "./git-files.ts";

const work = {readGitFiles, countChanges, inspectFiles, assertUntouched};

export type ReviewWork = typeof work;

// Only error codes leave the thread: file system messages contain paths.
serveWork(
  work,
  (error): ReviewErrorCode => (error instanceof ReviewError ? error.code : "REVIEW_UNAVAILABLE"),
);
