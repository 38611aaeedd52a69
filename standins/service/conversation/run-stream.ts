import type {ServerResponse} from "node:http";
import type {Run, RunNews} from "./runs.ts";

/** Writes a run's reply as it grows: first the whole of it, then what each step adds. */
export function streamRun(run: Run, response: ServerResponse): void {
  response.writeHead(200, {"Content-Type": "text/event-stream", "Cache-Control": "no-store"});
  const {reply, room, order} = run;

  const send = (frame: object) =>
    void response.write(
      `data: ${JSON.stringify({roomRevision: room.revision, ...progressOf(run), ...frame})}\n\n`,
    );

  send({message: reply, order: {...order, sequence: Math.max(order.sequence, 1)}});
  if (run.state === "over") return void response.end();

  const tell = (news: RunNews | undefined) => {
    if (!news) return void response.end();
    const {content, tools, ...rest} = reply;
    send({
      message: news.toolsChanged ? {...rest, tools} : rest,
      order: news.order,
      append: {offset: content.length - news.text.length, text: news.text},
      ...(news.toolsChanged ? {} : {toolsUnchanged: true}),
    });
  };
  run.readers.add(tell);
  response.once("close", () => run.readers.delete(tell));
}

function progressOf({state, active}: Run): object {
  return state === "over" ? {} : {activeRun: active, stage: active.stage};
}
