import {expect, test, vi} from "vitest";
import {parseMarkdown} from "./incremental-parse.ts";
import {splitMarkdownBlocks} from "./markdown-blocks.ts";
import {createMarkdownQueue} from "./markdown-worker-queue.ts";

function setUp() {
  const posted: string[] = [];
  const worker = Object.assign(new EventTarget(), {
    postMessage: ({source}: {source: string}) => void posted.push(source),
    terminate: vi.fn(),
  });
  const queue = createMarkdownQueue({createWorker: () => worker});
  const request = (owner: object, source: string, previous?: string) => {
    const receive = vi.fn();
    queue.queueMarkdownParse({
      owner,
      source,
      receive,
      previous: previous ? parseMarkdown(previous) : undefined,
    });
    return receive;
  };
  const respond = () =>
    worker.dispatchEvent(new MessageEvent("message", {data: splitMarkdownBlocks(posted.at(-1) ?? "")}));
  return {...queue, worker, posted, request, respond};
}

test("runs one request at a time, and only the latest of each owner, in the order of first arrival", () => {
  const {request, respond, posted, cancelMarkdownParse} = setUp();
  const [a, b, gone] = [{}, {}, {}];
  request(a, "a1");
  const replaced = request(a, "a2");
  request(gone, "gone");
  request(b, "b1");
  request(a, "a3");
  cancelMarkdownParse(gone);
  expect(posted).toEqual(["a1"]);
  respond();
  respond();
  respond();
  expect(posted).toEqual(["a1", "a3", "b1"]);
  expect(replaced).not.toHaveBeenCalled();
});

test("sends the worker only the unfinished end of a text, and returns all of its blocks", () => {
  const {request, respond, posted} = setUp();
  const receive = request({}, "a\n\nb\n\nc\n\nd", "a\n\nb\n\nc");
  respond();
  expect(posted).toEqual(["b\n\nc\n\nd"]);
  expect(receive).toHaveBeenCalledExactlyOnceWith(parseMarkdown("a\n\nb\n\nc\n\nd"));
});

test.each([
  ["an error response", new MessageEvent("message", {data: {error: "no"}})],
  ["an empty response", new MessageEvent("message")],
  ["an unreadable response", new Event("messageerror")],
  ["a crash", new Event("error")],
])("after %s, every request fails and the worker is not used again", (_, event) => {
  const {request, worker, posted} = setUp();
  const waiting = [request({}, "in flight"), request({}, "queued")];
  worker.dispatchEvent(event);
  for (const receive of [...waiting, request({}, "later")])
    expect(receive).toHaveBeenCalledExactlyOnceWith(undefined);
  expect(posted).toEqual(["in flight"]);
  expect(worker.terminate).toHaveBeenCalledOnce();
});
