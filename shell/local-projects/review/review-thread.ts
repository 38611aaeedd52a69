import {extname} from "node:path";
import {ReviewError, type ReviewErrorCode} from "#shell/git/review-errors.ts";
import {createWorkThread} from "#shell/threads/work-thread.ts";
import type {ReviewWork} from "./review-thread-program.ts";

/** Reads files for reviews: many small reads and large digests would hold up every window. */
export const reviewThread = createWorkThread<ReviewWork, ReviewErrorCode>({
  // The build keeps the program beside the shell's own.
  program: new URL(`./review-thread-program${extname(import.meta.url)}`, import.meta.url),
  errorOf: code => new ReviewError(code),
});
