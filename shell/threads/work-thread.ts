import {once} from "node:events";
import {MessagePort, parentPort, Worker} from "node:worker_threads";

/** Operations that run on a thread. What they take and answer is plain data; a port that they take is theirs. */
type ThreadWork<Work> = {readonly [Name in keyof Work]: (...input: never[]) => unknown};

/**
 * Runs operations away from the loop that every window waits for. Calls run one after another, each from its start to
 * its end. The thread starts with the first call, and ends when nothing was asked for a while.
 */
export interface WorkThread<Work extends ThreadWork<Work>> extends AsyncDisposable {
  call<Name extends keyof Work>(
    name: Name,
    ...input: Parameters<Work[Name]>
  ): Promise<Awaited<ReturnType<Work[Name]>>>;
}

export interface WorkThreadOptions<Failure> {
  /** A module that calls `serveWork`. */
  readonly program: URL;
  /** The error that a failure stood for: errors lose their kind between threads. */
  readonly errorOf: (failure: Failure) => Error;
  readonly idleMs?: number;
}

/** Bounds what the thread leaves uncollected between two calls, at no loss of speed. */
const YOUNG_GENERATION_MB = 24;

export function createWorkThread<Work extends ThreadWork<Work>, Failure>({
  program,
  errorOf,
  idleMs = 60_000,
}: WorkThreadOptions<Failure>): WorkThread<Work> {
  let running: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;
  let lastCall: Promise<unknown> = Promise.resolve();

  const start = (): Worker => {
    const worker = new Worker(program, {
      execArgv: [],
      resourceLimits: {maxYoungGenerationSizeMb: YOUNG_GENERATION_MB},
    });
    // It broke down, for want of memory perhaps; the next call starts another.
    return worker.once("error", () => {
      running = undefined;
    });
  };

  const end = async () => {
    const ended = running;
    running = undefined;
    await ended?.terminate();
  };

  const run = async (name: keyof Work, input: readonly unknown[]) => {
    clearTimeout(idle);
    running ??= start();
    const worker = running;
    worker.ref();
    try {
      worker.postMessage(
        {name, input},
        input.filter(item => item instanceof MessagePort),
      );
      const [{answer, failure}] = await once(worker, "message");
      if (failure) throw errorOf(failure);
      return answer;
    } finally {
      worker.unref();
      idle = setTimeout(end, idleMs).unref();
    }
  };

  return {
    call(name, ...input) {
      const call = lastCall.then(() => run(name, input));
      lastCall = call.catch(() => {});
      return call;
    },
    async [Symbol.asyncDispose]() {
      clearTimeout(idle);
      await end();
    },
  };
}

/** Answers the calls of the program that started this thread. */
export function serveWork<Work extends ThreadWork<Work>>(
  work: Work,
  failureOf: (error: unknown) => unknown,
): void {
  parentPort?.on(
    "message",
    async ({name, input}: {readonly name: keyof Work; readonly input: readonly unknown[]}) => {
      let outcome: {readonly answer: unknown} | {readonly failure: unknown};
      try {
        outcome = {answer: await Reflect.apply(work[name], undefined, input)};
      } catch (error) {
        outcome = {failure: failureOf(error)};
      }
      parentPort?.postMessage(outcome);
    },
  );
}
