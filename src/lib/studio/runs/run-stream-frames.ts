import {fieldOf, textOf} from "#shared/service/fields.ts";
import {isObjectValue} from "#src/lib/bridge.ts";
import type {RunStreamFrame} from "./room-merge.ts";
import {isRunStreamOrder, RUN_STREAM_MAX_CHARS} from "./run-order.ts";

const FRAME_END = "\n\n";
const DATA = "data: ";

/** A frame as it comes: its text and tools may only be told as a change to the frame before it. */
interface SentFrame extends RunStreamFrame {
  readonly append?: {readonly offset: number; readonly text: string};
  readonly toolsUnchanged?: boolean;
}

function isSentFrame(frame: unknown, runId: string): frame is SentFrame {
  const revision = fieldOf(frame, "roomRevision");
  return (
    textOf(fieldOf(frame, "message"), "id") === runId &&
    isRunStreamOrder(fieldOf(frame, "order"), runId) &&
    typeof revision === "number" &&
    Number.isSafeInteger(revision) &&
    revision >= 0
  );
}

/** The whole frame, or undefined when it breaks a rule of the stream. */
function completeFrame(
  sent: unknown,
  runId: string,
  previous: RunStreamFrame | undefined,
): RunStreamFrame | undefined {
  if (!isSentFrame(sent, runId)) return undefined;
  const {append, toolsUnchanged, ...frame} = sent;
  let {content, tools} = frame.message;
  if (isObjectValue(append)) {
    if (append.offset !== previous?.message.content.length || typeof append.text !== "string")
      return undefined;
    content = previous.message.content + append.text;
  }
  if (toolsUnchanged) {
    if (!previous) return undefined;
    tools = previous.message.tools;
  }
  if (typeof content !== "string" || content.length > RUN_STREAM_MAX_CHARS) return undefined;
  return {...frame, message: {...frame.message, content, ...(tools && {tools})}};
}

/**
 * Reads one run's stream frame by frame. It ends with the stream, or at the first frame that breaks a rule:
 * what would follow builds on it.
 */
export async function* readRunStreamFrames(
  body: ReadableStream<Uint8Array>,
  runId: string,
): AsyncGenerator<RunStreamFrame, void, void> {
  const reader = body.getReader();
  const decoder = new TextDecoder();
  let buffer = "";
  let previous: RunStreamFrame | undefined;
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      const searchFrom = Math.max(0, buffer.length - 1);
      buffer += decoder.decode(chunk.value, {stream: true});
      if (buffer.length > RUN_STREAM_MAX_CHARS) return;
      let start = 0;
      let end = buffer.indexOf(FRAME_END, searchFrom);
      while (end >= 0) {
        const block = buffer.slice(start, end);
        start = end + FRAME_END.length;
        end = buffer.indexOf(FRAME_END, start);
        if (!block.startsWith(DATA)) continue;
        previous = completeFrame(JSON.parse(block.slice(DATA.length)), runId, previous);
        if (!previous) return;
        yield previous;
      }
      buffer = buffer.slice(start);
    }
  } finally {
    // Cancelling a stream that has failed only repeats the failure.
    await reader.cancel().catch(() => undefined);
    reader.releaseLock();
  }
}
