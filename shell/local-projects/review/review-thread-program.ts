import {parentPort} from "node:worker_threads";
import {ReviewError, type ReviewErrorCode} from "../../git/review-errors.ts";
import {assertUntouched, inspectFiles} from "../snapshot/file-inspection.ts";
import {countChanges} from "./change-counts.ts";
import {readGitFiles} from "./git-files.ts";

const work = {readGitFiles, countChanges, inspectFiles, assertUntouched};

export type ReviewWork = typeof work;

export interface ThreadCall {
  readonly name: keyof ReviewWork;
  readonly input: readonly unknown[];
}

export type ThreadAnswer<Name extends keyof ReviewWork> =
  {readonly answer: ReturnType<ReviewWork[Name]>} | {readonly failure: ReviewErrorCode};

parentPort?.on("message", ({name, input}: ThreadCall) => {
  let message: ThreadAnswer<typeof name>;
  try {
    message = {answer: Reflect.apply(work[name], undefined, input)};
  } catch (error) {
    // The system's own words for a failure name paths; they stay here.
    message = {failure: error instanceof ReviewError ? error.code : "REVIEW_UNAVAILABLE"};
  }
  parentPort?.postMessage(message);
});
