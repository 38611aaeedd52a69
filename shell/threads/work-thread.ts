import {once} from "node:events";
import {MessagePort, parentPort, Worker} from "node:worker_threads";
import {createSerialQueue} from "#shared/serial-queue.ts";

/**
 * Operations that run in a worker thread. Arguments and results are structured-cloned; a `MessagePort`
 * argument is transferred.
 */
type ThreadWork<Work> = {readonly [Name in keyof Work]: (...input: never[]) => unknown};

/**
 * Runs operations in a worker thread so that they do not block the main process. Calls are serialized. The
 * worker starts on the first call and is terminated after `idleMs` without one.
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
  /**
   * Rebuilds an error from its serialized form; structured cloning drops an error's class and custom fields.
   */
  readonly errorOf: (failure: Failure) => Error;
  readonly idleMs?: number;
}

/** Caps the garbage that the worker accumulates between calls, at no cost in speed. */
const YOUNG_GENERATION_MB = 24;

export function createWorkThread<Work extends ThreadWork<Work>, Failure>({
  program,
  errorOf,
  idleMs = 60_000,
}: WorkThreadOptions<Failure>): WorkThread<Work> {
  let running: Worker | undefined;
  let idle: NodeJS.Timeout | undefined;
  const enqueue = createSerialQueue();

  const start = (): Worker => {
    const worker = new Worker(program, {
      execArgv: [],
      resourceLimits: {maxYoungGenerationSizeMb: YOUNG_GENERATION_MB},
    });
    // The worker crashed, perhaps out of memory; the next call starts a new one.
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
      const [{result, failure}] = await once(worker, "message");
      if (failure) throw errorOf(failure);
      return result;
    } finally {
      worker.unref();
      idle = setTimeout(end, idleMs).unref();
    }
  };

  return {
    call: (name, ...input) => enqueue(() => run(name, input)),
    async [Symbol.asyncDispose]() {
      clearTimeout(idle);
      await end();
    },
  };
}

/** The worker's side of `createWorkThread`. `failureOf` serializes errors for `errorOf`. */
export function serveWork<Work extends ThreadWork<Work>>(
  work: Work,
  failureOf: (error: unknown) => unknown,
): void {
  parentPort?.on(
    "message",
    async ({name, input}: {readonly name: keyof Work; readonly input: readonly unknown[]}) => {
      let outcome: {readonly result: unknown} | {readonly failure: unknown};
      try {
        outcome = {result: await Reflect.apply(work[name], undefined, input)};
      } catch (error) {
        outcome = {failure: failureOf(error)};
      }
      parentPort?.postMessage(outcome);
    },
  );
}
