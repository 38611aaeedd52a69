import type {ServerResponse} from "node:http";
import type {Core} from "../core.ts";
import {RUN_FRAME} from "../http/promised-fields.ts";
import type {Run, RunUpdate} from "./run-types.ts";

/** Streams a reply as server-sent events: the full message first, then one delta per step. */
export function streamRun({outgoing}: Core, run: Run, response: ServerResponse): void {
  response.writeHead(200, {"Content-Type": "text/event-stream", "Cache-Control": "no-store"});
  const {reply, room, order} = run;

  const send = (fields: object) => {
    const frame = {roomRevision: room.revision, ...progressOf(run), ...fields};
    response.write(`data: ${JSON.stringify(outgoing(frame, RUN_FRAME))}\n\n`);
  };

  send({message: reply, order: {...order, sequence: Math.max(order.sequence, 1)}});
  if (run.state === "finished") return void response.end();

  const listener = (update: RunUpdate | undefined) => {
    if (!update) return void response.end();
    const {content, tools, ...rest} = reply;
    send({
      message: update.toolsChanged ? {...rest, tools} : rest,
      order: update.order,
      append: {offset: content.length - update.text.length, text: update.text},
      ...(update.toolsChanged ? {} : {toolsUnchanged: true}),
    });
  };
  run.listeners.add(listener);
  response.once("close", () => run.listeners.delete(listener));
}

function progressOf({state, active}: Run): object {
  return state === "finished" ? {} : {activeRun: active, stage: active.stage};
}
