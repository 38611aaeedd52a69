import {once} from "node:events";
import {extname} from "node:path";
import {Worker} from "node:worker_threads";
import {ReviewError} from "../../git/review-errors.ts";
import type {ReviewWork, ThreadAnswer, ThreadCall} from "./review-thread-program.ts";

/** The build keeps the program beside the shell's own. */
const PROGRAM = new URL(`./review-thread-program${extname(import.meta.url)}`, import.meta.url);
const IDLE_MS = 60_000;

let thread: Worker | undefined;
let idle: NodeJS.Timeout | undefined;
let lastCall: Promise<unknown> = Promise.resolve();

/**
 * Reads files on a thread of its own, where many small reads and large digests hold up no window. Calls run one after
 * another, and fail only with a `ReviewError`. The thread ends when nothing was asked for a while.
 */
export function inReviewThread<Name extends keyof ReviewWork>(
  name: Name,
  ...input: Parameters<ReviewWork[Name]>
): Promise<ReturnType<ReviewWork[Name]>> {
  const call = lastCall.then(() => run(name, input));
  lastCall = call.catch(() => {});
  return call;
}

async function run<Name extends keyof ReviewWork>(
  name: Name,
  input: Parameters<ReviewWork[Name]>,
): Promise<ReturnType<ReviewWork[Name]>> {
  clearTimeout(idle);
  thread ??= startThread();
  const worker = thread;
  worker.ref();
  let message: ThreadAnswer<Name>;
  try {
    worker.postMessage({name, input} satisfies ThreadCall);
    [message] = await once(worker, "message");
  } catch {
    throw new ReviewError("REVIEW_UNAVAILABLE");
  } finally {
    worker.unref();
    idle = setTimeout(endThread, IDLE_MS).unref();
  }
  if ("failure" in message) throw new ReviewError(message.failure);
  return message.answer;
}

function startThread(): Worker {
  // It broke down, for want of memory perhaps; the next call starts another.
  return new Worker(PROGRAM, {execArgv: []}).on("error", () => {
    thread = undefined;
  });
}

function endThread(): void {
  void thread?.terminate();
  thread = undefined;
}
