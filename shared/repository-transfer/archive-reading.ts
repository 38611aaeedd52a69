import type {Steps, TimeSlicer} from "../time-slicing.ts";
import type {ArchiveEntries} from "./archive-entries.ts";
import type {TransferLimits} from "./manifest-values.ts";

/** What all parts of one validation share. */
export interface ArchiveReading {
  readonly entries: ArchiveEntries;
  readonly limits: TransferLimits;
  readonly slicer: TimeSlicer;
  /** Does long work in turns, until the caller wants no result any more. */
  finish<Result>(steps: Steps<Result>): Promise<Result>;
}
