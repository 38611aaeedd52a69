import {extname} from "node:path";
import {ReviewError, type ReviewErrorCode} from "#shell/git/review-errors.ts";
import {createWorkThread} from "#shell/threads/work-thread.ts";
import type {ReviewWork} from "./review-thread-program.ts";

/** Reviews read and hash files in a worker thread so that they do not block the main process. */
export const reviewThread = createWorkThread<ReviewWork, ReviewErrorCode>({
  // The build emits the worker's bundle next to the main one.
  program: new URL(`./review-thread-program${extname(import.meta.url)}`, import.meta.url),
  errorOf: code => new ReviewError(code),
});
