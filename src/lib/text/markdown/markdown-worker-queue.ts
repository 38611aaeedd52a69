import {type ParsedMarkdown, planParse} from "./incremental-parse.ts";
import type {MarkdownBlocks} from "./markdown-blocks.ts";

export const MARKDOWN_WORKER_MIN_CHARS = 12_000;

export interface MarkdownParseRequest {
  /** Identifies the caller. Its newer request replaces a queued one. */
  readonly owner: object;
  readonly source: string;
  /** An earlier parse of the same growing text, whose finished blocks are reused. */
  readonly previous?: ParsedMarkdown;
  /** Called once, with undefined if the worker has failed. */
  readonly receive: (result: ParsedMarkdown | undefined) => void;
}

export type MarkdownWorker = Pick<Worker, "addEventListener" | "postMessage" | "terminate">;
type WorkerResponse = (Partial<MarkdownBlocks> & {readonly error?: unknown}) | null | undefined;

/** Runs parse requests in one worker, one at a time. After any failure the worker is never used again. */
export function createMarkdownQueue({createWorker}: {readonly createWorker: () => MarkdownWorker}) {
  const queue = new Map<object, MarkdownParseRequest>();
  let inFlight: (MarkdownParseRequest & ReturnType<typeof planParse>) | undefined;
  let worker: MarkdownWorker | undefined;
  let broken = false;

  function fail(): void {
    broken = true;
    worker?.terminate();
    const waiting = [inFlight, ...queue.values()];
    inFlight = undefined;
    queue.clear();
    for (const request of waiting) request?.receive(undefined);
  }

  function onResponse({data}: MessageEvent<WorkerResponse>): void {
    const {blocks, checkpoint, error} = data ?? {};
    if (!blocks || !checkpoint || error !== undefined) {
      fail();
      return;
    }
    const request = inFlight;
    inFlight = undefined;
    request?.receive(request.join({blocks, checkpoint}));
    pump();
  }

  function startWorker(): MarkdownWorker {
    const started = createWorker();
    started.addEventListener("message", onResponse);
    started.addEventListener("messageerror", fail);
    started.addEventListener("error", event => {
      event.preventDefault();
      fail();
    });
    return started;
  }

  function pump(): void {
    const [request] = queue.values();
    if (inFlight || !request) return;
    queue.delete(request.owner);
    inFlight = {...request, ...planParse(request.source, request.previous)};
    try {
      worker ??= startWorker();
      worker.postMessage({source: inFlight.tail});
    } catch {
      // Callers fall back to the main thread.
      fail();
    }
  }

  return {
    queueMarkdownParse(request: MarkdownParseRequest): void {
      if (broken) {
        request.receive(undefined);
        return;
      }
      queue.set(request.owner, request);
      pump();
    },
    cancelMarkdownParse: (owner: object): void => void queue.delete(owner),
  };
}

export const {queueMarkdownParse, cancelMarkdownParse} = createMarkdownQueue({
  createWorker: () => new Worker(new URL("./message-markdown.worker.ts", import.meta.url), {type: "module"}),
});
