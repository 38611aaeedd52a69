import {beforeEach, expect, test, vi} from "vitest";
import {createHighlighter, HIGHLIGHT_TIMEOUT_MS} from "./markdown-code-highlight.ts";

beforeEach(() => {
  vi.useFakeTimers();
});

test("a block that takes too long stays plain, and does not hold up the others", async () => {
  const posted: string[] = [];
  const workers: EventTarget[] = [];
  const terminate = vi.fn();
  const highlight = createHighlighter({
    createWorker: () => {
      const worker = Object.assign(new EventTarget(), {
        postMessage: ({code}: {code: string}) => void posted.push(code),
        terminate,
      });
      workers.push(worker);
      return worker;
    },
  });
  const respond = () =>
    workers.at(-1)?.dispatchEvent(new MessageEvent("message", {data: [{content: posted.at(-1)}]}));

  const results = [highlight("slow", "js"), highlight("a", "js"), highlight("b", "js")];
  vi.advanceTimersByTime(HIGHLIGHT_TIMEOUT_MS);
  respond();
  respond();
  expect(await Promise.all(results)).toEqual([undefined, [{content: "a"}], [{content: "b"}]]);
  expect(terminate).toHaveBeenCalledOnce();

  expect(await highlight("slow", "js")).toBeUndefined();
  expect(posted).toEqual(["slow", "a", "b"]);
});
