import type {Steps, TimeSlicer} from "#shared/time-slicing.ts";
import type {TransferLimits} from "../manifest-values.ts";
import type {ArchiveEntries} from "./entries.ts";

/** State shared by all stages of one validation. */
export interface ValidationContext {
  readonly entries: ArchiveEntries;
  readonly limits: TransferLimits;
  readonly slicer: TimeSlicer;
  /** Runs long work in time slices; rejects if the caller aborts. */
  finish<Result>(steps: Steps<Result>): Promise<Result>;
}
