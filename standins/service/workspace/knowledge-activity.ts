/*
 * Records which knowledge pages an agent touched during each reply and serves that log per
 * message. `record` appends events in memory under the reply's id, and the route returns the
 * oldest of them with a count of the rest.
 */
import {messages} from "../conversation/messages.ts";
import {defineModule} from "../core.ts";
import {rooms} from "../projects/rooms.ts";
import type {PageRevision} from "./knowledge-pages.ts";

const MAX_EVENTS = 24;
const MAX_REFERENCES = 4;

type Operation = "list" | "search" | "read" | "history" | "write";

/** What each reply's agent did with the knowledge pages. */
export const knowledgeActivity = defineModule(core => {
  const projects = rooms(core);
  const byReply = new Map<string, readonly object[]>();

  core.routes.get("/rooms/:room/messages/:message/knowledge", (ctx, id, messageId) => {
    const {role, origin} = messages(core).find(projects.authorize(ctx, id).room, messageId);
    // Only an assistant message without an `origin` has a log. One that has no events yet still
    // counts as available and gets an empty list.
    if (role !== "assistant" || origin) return {available: false};
    const events = byReply.get(messageId) ?? [];
    // Everything is stored and the limit applies on reading: of 30 events, the first 24 are
    // returned and `dropped` is 6.
    const dropped = Math.max(0, events.length - MAX_EVENTS);
    return {available: true, activity: {offered: true, events: events.slice(0, MAX_EVENTS), dropped}};
  });

  return {
    /** Records a successful operation, `at` milliseconds into the run. */
    record(replyId: string, op: Operation, pages: readonly PageRevision[], at: number): void {
      // `count` is taken before the references are cut, so a search that found 10 pages lists 4 of
      // them with a count of 10. Reads and writes leave it out.
      const event = {
        op,
        outcome: "success",
        pages: pages.slice(0, MAX_REFERENCES).map(({id, revision}) => ({id, revision})),
        count: op === "read" || op === "write" ? undefined : pages.length,
        at,
      };
      byReply.set(replyId, [...(byReply.get(replyId) ?? []), event]);
    },
  };
});
