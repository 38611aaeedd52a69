import type {CodeSegment, HighlightRequest} from "./code-segments.ts";

/** Grammars can backtrack for minutes on code that was written to that end. Loading one takes a second at most. */
export const HIGHLIGHT_TIMEOUT_MS = 15_000;

type Segments = readonly CodeSegment[] | undefined;
type HighlightWorker = Pick<Worker, "addEventListener" | "postMessage" | "terminate">;

/** Highlights code in one worker, one block at a time. A block that takes too long stays plain for good. */
export function createHighlighter({createWorker}: {readonly createWorker: () => HighlightWorker}) {
  const queue: {readonly request: HighlightRequest; readonly resolve: (segments: Segments) => void}[] = [];
  const tooSlow = new Set<string>();
  let worker: HighlightWorker | undefined;
  let timeout: ReturnType<typeof setTimeout> | undefined;

  const keyOf = ({code, language}: HighlightRequest) => `${language}\n${code}`;

  function postNext(): void {
    const [next] = queue;
    if (!next) return;
    worker ??= startWorker();
    worker.postMessage(next.request);
    timeout = setTimeout(() => {
      tooSlow.add(keyOf(next.request));
      stopWorker();
      settle(undefined);
    }, HIGHLIGHT_TIMEOUT_MS);
  }

  function settle(segments: Segments): void {
    clearTimeout(timeout);
    queue.shift()?.resolve(segments);
    postNext();
  }

  function stopWorker(): void {
    worker?.terminate();
    worker = undefined;
  }

  function startWorker(): HighlightWorker {
    const started = createWorker();
    started.addEventListener("message", ({data}: MessageEvent<Segments>) => settle(data));
    // Its script did not load. The next code block tries again.
    started.addEventListener("error", event => {
      event.preventDefault();
      stopWorker();
      settle(undefined);
    });
    return started;
  }

  /** Resolves to coloured segments, or to undefined for code that stays plain. */
  return (code: string, language: string): Promise<Segments> =>
    new Promise(resolve => {
      const request = {code, language};
      if (tooSlow.has(keyOf(request))) {
        resolve(undefined);
        return;
      }
      queue.push({request, resolve});
      if (queue.length === 1) postNext();
    });
}

/** Runs in a worker that starts on first use: compiling a grammar takes a quarter of a second, which would stall typing. */
export const highlightCode = createHighlighter({
  createWorker: () => new Worker(new URL("./code-highlight.worker.ts", import.meta.url), {type: "module"}),
});
