import type {Capture} from "./capture.ts";
import type {CreationFolder} from "./creation-records.ts";
import type {GitRunner} from "./git-runner.ts";
import type {ExportContext} from "./project-state.ts";

/** One attempt to create a folder's private repository, from the moment its capture is on disk. */
export interface CreationAttempt extends ExportContext {
  readonly creation: CreationFolder;
  readonly capture: Capture;
  readonly git: GitRunner;
  /** Throws if the attempt was cancelled, the account changed or the folder moved. */
  assertAccount(): Promise<void>;
  /** Also throws if the project differs from the capture or has gained an origin. Costs a complete export. */
  assertSource(): Promise<void>;
}
