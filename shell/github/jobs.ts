import type {WindowPage} from "../windows/platform-window.ts";
import {CANCELLED, PublicError} from "./error-copy.ts";

/** A running step of connecting a folder: a GitHub check, a preparation, Connect itself or a registration. */
interface ConnectJob {
  readonly controller: AbortController;
  readonly sender: WindowPage | undefined;
  readonly finished: Promise<void>;
}

export interface JobOptions {
  /** Cancels the job. */
  readonly signal?: AbortSignal;
  /** The renderer that asked for the job. */
  readonly sender?: WindowPage;
}

export const cancellation = () => new PublicError(CANCELLED.message);

/** Tracks cancellable work that must have ended before its window, its account or the application is closed. */
export function createJobs({
  onInvalidated,
}: {
  /** Runs when an invalidation has stopped all jobs, before new ones are accepted. */
  readonly onInvalidated?: () => Promise<void>;
} = {}) {
  const running = new Set<ConnectJob>();
  let invalidations = 0;
  let closed = false;

  const isAccepting = () => !closed && invalidations === 0;

  async function stop(jobs: readonly ConnectJob[]): Promise<void> {
    for (const {controller} of jobs) controller.abort(cancellation());
    await Promise.all(jobs.map(job => job.finished));
  }

  async function invalidate(): Promise<void> {
    invalidations++;
    try {
      await stop([...running]);
      await onInvalidated?.();
    } finally {
      invalidations--;
    }
  }

  return {
    /** False during an invalidation and after shutdown. */
    isAccepting,
    hasActiveWork: () => running.size > 0,
    /** Starts `work` synchronously. Throws the cancellation error if no jobs are accepted. */
    async run<Result>(
      work: (signal: AbortSignal) => Promise<Result>,
      {signal, sender}: JobOptions,
    ): Promise<Result> {
      if (!isAccepting() || signal?.aborted) throw cancellation();
      const controller = new AbortController();
      const {promise: finished, resolve: finish} = Promise.withResolvers<void>();
      const job = {controller, sender, finished};
      running.add(job);
      try {
        return await work(signal ? AbortSignal.any([signal, controller.signal]) : controller.signal);
      } finally {
        running.delete(job);
        finish();
      }
    },
    invalidate,
    invalidateSender: (sender: WindowPage) => stop([...running].filter(job => job.sender === sender)),
    shutdown(): Promise<void> {
      closed = true;
      return invalidate();
    },
  };
}
