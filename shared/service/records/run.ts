import * as z from "zod/mini";
import {id, lenient, lenientNumber, nonEmptyString} from "../lenient.ts";

/** A run's stage as one word. `at` is the service's time in milliseconds since the epoch. */
export const runStageReportSchema = z.object({stage: z.string(), at: z.number(), etaMs: lenientNumber});
export type RunStageReport = Readonly<z.infer<typeof runStageReportSchema>>;

/** A short description of what a run is doing. */
const runActivityReportSchema = z.object({label: z.string(), at: z.number()});
export type RunActivityReport = Readonly<z.infer<typeof runActivityReportSchema>>;

export const activeRunSchema = z.object({
  messageId: id,
  threadId: id,
  steeringSupported: lenient(z.boolean()),
  activity: lenient(runActivityReportSchema),
  stage: lenient(runStageReportSchema),
});
export type ActiveRun = Readonly<z.infer<typeof activeRunSchema>>;

export const runStageSchema = z.object({messageId: id, stage: runStageReportSchema});
export type RunStage = Readonly<z.infer<typeof runStageSchema>>;

/** Orders a run's output across the room socket and the run stream. */
export const runProgressSchema = z.object({
  /** Equal to the id of the reply that the run writes. */
  runId: id,
  generation: nonEmptyString,
  incarnation: nonEmptyString,
  sequence: z.int().check(z.positive()),
});
export type RunProgress = Readonly<z.infer<typeof runProgressSchema>>;
