import type {OperationKind, PrepareOperation} from "../records.ts";

/** The handle passed to an operation's callback. */
export interface RunningOperation<Kind extends OperationKind> extends PrepareOperation<Kind> {
  /** Signals that the guard phase is over, so a quit need not wait any longer. */
  endGuard(): void;
  /** Lets the next operation start before this one has finished. */
  leaveQueue(): void;
}

interface QueuedOperation {
  readonly kind: OperationKind;
  start(): void;
  refuse(): void;
}

/** The state of a quit, which takes over the queue so that nothing else starts. */
export interface QuitProgress {
  /** The result of the quit that is currently preparing the windows. */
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

    /** Returns false without running the operation if a quit has taken over. */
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
     * Hands the queue to a quit. Queued operations resolve to false, except user-requested closes, which are
     * returned. Resolves once the running operation has finished its guard phase.
     */
    async takeOver(): Promise<readonly QueuedOperation[]> {
      const closes = waiting.filter(({kind}) => kind === "close");
      for (const queued of waiting) if (queued.kind !== "close") queued.refuse();
      waiting = [];
      await guardOver;
      return closes;
    },

    /** Puts the closes returned by `takeOver` back at the front of the queue. */
    requeue(closes: readonly QueuedOperation[]): void {
      waiting.unshift(...closes);
    },
  };
}

export type OperationQueue = ReturnType<typeof createOperationQueue>;
