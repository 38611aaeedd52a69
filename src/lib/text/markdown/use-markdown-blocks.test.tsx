import {beforeEach, expect, test, vi} from "vitest";
import {renderHook} from "vitest-browser-react";
import {parseMarkdown} from "./incremental-parse.ts";
import type {MarkdownParseRequest} from "./markdown-worker-queue.ts";
import {useMarkdownBlocks} from "./use-markdown-blocks.ts";

const requests = vi.hoisted((): MarkdownParseRequest[] => []);
vi.mock(import("./markdown-worker-queue.ts"), async original => ({
  ...(await original()),
  queueMarkdownParse: (request: MarkdownParseRequest) => void requests.push(request),
}));
beforeEach(() => void requests.splice(0));

const LONG = "x".repeat(12_000);

async function show(text: string) {
  const hook = await renderHook((source = "") => useMarkdownBlocks(source), {initialProps: text});
  const respond = (request?: MarkdownParseRequest) =>
    hook.act(() => request?.receive(parseMarkdown(request.source)));
  return {...hook, respond, blockCount: () => hook.result.current.length};
}

test("parses short and new texts at once, and the growth of a long one in the worker", async () => {
  const {rerender, respond, blockCount} = await show(LONG.slice(4));
  await rerender(`${LONG.slice(4)}\n\na`);
  expect([blockCount(), requests.length]).toEqual([2, 0]);

  await rerender(LONG);
  await rerender(`${LONG}\n\na`);
  await rerender(`${LONG}\n\na\n\nb`);
  expect([blockCount(), requests.length]).toEqual([1, 2]);
  await respond(requests[0]);
  expect(blockCount()).toBe(2);

  await rerender(`y${LONG}`);
  await respond(requests[1]);
  expect([blockCount(), requests.length]).toEqual([1, 2]);
});

test("parses on the main thread after the worker has failed", async () => {
  const {rerender, act, blockCount} = await show(LONG);
  await rerender(`${LONG}\n\na`);
  await act(() => requests[0]?.receive(undefined));
  expect(blockCount()).toBe(2);
  await rerender(`${LONG}\n\na\n\nb`);
  expect([blockCount(), requests.length]).toEqual([3, 1]);
});
