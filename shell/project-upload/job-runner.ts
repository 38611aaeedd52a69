import type {FullImportResult} from "#shared/bridge/project-copies.ts";
import {reportUnexpected} from "../unexpected-errors.ts";
import {importError, quitPaused} from "./import-errors.ts";
import type {ImportProgress, ProgressFields} from "./import-progress.ts";
import {conclude, currentIdOf, failure, type ImportSlot, report} from "./import-slot.ts";
import {patchedState, UPLOADABLE_STAGES} from "./jobs/import-state.ts";
import {type UploadJob, writeImportStateSync} from "./jobs/job-files.ts";
import {ABORT_QUIT} from "./upload-control.ts";

/** Keeps the system from suspending the application. */
export interface KeepAwake {
  start(): number;
  stop(id: number): void;
}

export interface RunningJob {
  readonly slot: ImportSlot;
  /** Never rejects. */
  readonly completion: Promise<FullImportResult>;
}

export interface JobRunnerOptions {
  readonly progress: ImportProgress;
  readonly keepAwake: KeepAwake | undefined;
  readonly now: () => number;
}

/** Holds the one running job, with its abort controller, progress throttle and power-save blocker. */
export function createJobRunner({progress, keepAwake, now}: JobRunnerOptions) {
  let running: RunningJob | undefined;
  let blocker: number | undefined;

  function setAwake(awake: boolean): void {
    const id = blocker;
    blocker = undefined;
    try {
      if (awake) blocker = keepAwake?.start();
      else if (id !== undefined) keepAwake?.stop(id);
    } catch {
      // The job works without the blocker.
    }
  }

  function release(slot: ImportSlot): void {
    slot.progress.dispose();
    setAwake(false);
  }

  function pauseSync(job: UploadJob, {signal}: AbortController): void {
    // A job whose cancel is still in progress must not resume automatically after the next launch.
    const resumeOnLaunch = signal.aborted ? undefined : true;
    try {
      const state = patchedState(job.state, {stage: "paused", error: quitPaused(), resumeOnLaunch}, now());
      writeImportStateSync(job.directory, state);
      job.state = state;
    } catch {
      // The job is then treated as crashed, and is still resumed.
    }
  }

  return {
    running: () => running,

    /** `firstEvent` is emitted before any slow step, so that the renderer has the import id. */
    start(
      identity: Omit<ImportSlot, "controller" | "progress">,
      firstEvent: ProgressFields,
      work: (slot: ImportSlot) => Promise<FullImportResult>,
    ): RunningJob {
      const slot = {...identity, controller: new AbortController(), progress: progress.createThrottle()};
      setAwake(true);
      report(slot, firstEvent);
      const completion = work(slot)
        .catch(error => {
          if (slot.controller.signal.reason === ABORT_QUIT) return failure(quitPaused(), currentIdOf(slot));
          reportUnexpected("Project copy", error);
          return conclude(slot, importError("INTERNAL"));
        })
        .finally(() => {
          release(slot);
          running = undefined;
        });
      running = {slot, completion};
      return running;
    },

    /** Synchronous, because the process may exit before any promise settles. */
    quit(): void {
      if (!running) return;
      const {slot} = running;
      if (slot.job && UPLOADABLE_STAGES.has(slot.job.state.stage)) pauseSync(slot.job, slot.controller);
      slot.controller.abort(ABORT_QUIT);
      release(slot);
    },
  };
}
