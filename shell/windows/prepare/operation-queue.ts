import type {OperationKind, PrepareOperation} from "../records.ts";

/** An operation as its own steps see it. */
export interface RunningOperation<Kind extends OperationKind> extends PrepareOperation<Kind> {
  /** From here on a quit need not wait any longer: every page has been asked. */
  endGuard(): void;
  /** Lets the next operation start before this one has ended. */
  leaveQueue(): void;
}

interface QueuedOperation {
  readonly kind: OperationKind;
  start(): void;
  refuse(): void;
}

/** Where a quit stands. It takes the queue over, so nothing else starts meanwhile. */
export interface QuitProgress {
  /** The answer of the quit that is asking the windows now. */
  preparing: Promise<boolean> | undefined;
  /** Every window may close. */
  committed: boolean;
}

export const isQuitting = (quit: QuitProgress) => quit.preparing !== undefined || quit.committed;

export interface OperationQueueOptions {
  readonly quit: QuitProgress;
  readonly randomId: () => string;
}

/** Runs the operations that close, reload or re-bind windows one at a time. */
export function createOperationQueue({quit, randomId}: OperationQueueOptions) {
  let waiting: QueuedOperation[] = [];
  let running: PrepareOperation | undefined;
  let guardOver: Promise<void> = Promise.resolve();

  function startNext(): void {
    if (running || isQuitting(quit)) return;
    waiting.shift()?.start();
  }

  async function perform<Kind extends OperationKind, Value>(
    kind: Kind,
    steps: (operation: RunningOperation<Kind>) => Promise<Value>,
  ): Promise<Value> {
    const guard = Promise.withResolvers<void>();
    guardOver = guard.promise;
    const operation: RunningOperation<Kind> = {
      id: randomId(),
      kind,
      participants: new Set(),
      endGuard: guard.resolve,
      leaveQueue() {
        guard.resolve();
        if (running !== operation) return;
        running = undefined;
        startNext();
      },
    };
    running = operation;
    try {
      return await steps(operation);
    } finally {
      operation.leaveQueue();
    }
  }

  return {
    startNext,
    running: () => running,

    /** Answers false, without running the steps, when a quit has taken over. */
    run<Kind extends OperationKind, Value>(
      kind: Kind,
      steps: (operation: RunningOperation<Kind>) => Promise<Value>,
    ): Promise<Value | false> {
      if (isQuitting(quit)) return Promise.resolve(false);
      return new Promise((resolve, reject) => {
        waiting.push({
          kind,
          start: () => perform(kind, steps).then(resolve, reject),
          refuse: () => resolve(false),
        });
        startNext();
      });
    },

    /**
     * Gives the queue to a quit: what waits is refused, but for the closes that the user asked for, which the
     * quit keeps. Settles once the running operation has asked every page.
     */
    async takeOver(): Promise<readonly QueuedOperation[]> {
      const closes = waiting.filter(({kind}) => kind === "close");
      for (const queued of waiting) if (queued.kind !== "close") queued.refuse();
      waiting = [];
      await guardOver;
      return closes;
    },

    /** Puts the kept closes back in front. */
    giveBack(closes: readonly QueuedOperation[]): void {
      waiting.unshift(...closes);
    },
  };
}

export type OperationQueue = ReturnType<typeof createOperationQueue>;
