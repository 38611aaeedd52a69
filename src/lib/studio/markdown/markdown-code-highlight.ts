import type {HighlightRequest, HighlightResponse} from "./code-segments.ts";

const waiting = new Map<number, (segments: HighlightResponse["segments"]) => void>();
let lastId = 0;
let worker: Worker | undefined;

function startWorker(): Worker {
  const started = new Worker(new URL("./code-highlight.worker.ts", import.meta.url), {type: "module"});
  started.addEventListener("message", ({data: {id, segments}}: MessageEvent<HighlightResponse>) => {
    waiting.get(id)?.(segments);
    waiting.delete(id);
  });
  // Its script did not load. The next code block tries again.
  started.addEventListener("error", event => {
    event.preventDefault();
    started.terminate();
    worker = undefined;
    for (const resolve of waiting.values()) resolve(undefined);
    waiting.clear();
  });
  return started;
}

/**
 * Resolves to coloured segments, or to undefined for code that stays plain. The highlighter runs in a worker that
 * starts on first use: compiling a grammar takes a quarter of a second, which would stall typing.
 */
export function highlightCode(code: string, language: string): Promise<HighlightResponse["segments"]> {
  return new Promise(resolve => {
    const id = ++lastId;
    worker ??= startWorker();
    waiting.set(id, resolve);
    worker.postMessage({id, code, language} satisfies HighlightRequest);
  });
}
