/*
 * Saves a note on a shared knowledge page of the room and confirms it in the reply. The run first
 * lists the pages and then writes one, each as a tool call whose callback does the work and
 * records a receipt under the id of the reply. Notes accumulate on a single page, found by its
 * title.
 */
import {knowledgeActivity} from "#standins/service/workspace/knowledge-activity.ts";
import {knowledgePages} from "#standins/service/workspace/knowledge-pages.ts";
import {type Actor, quote, type Steps} from "../script.ts";

const TITLE = "Notes from sessions";

/** Appends the note to a knowledge page, and leaves receipts of the operations. */
export async function* remember({core, run, say, tool}: Actor, argument: string): Steps {
  const note = argument || "Ask before changing the colours.";
  const pages = knowledgePages(core);
  // Taken once for both tools, so the duration on the write receipt also includes the listing
  // before it.
  const startedAt = core.now();
  const {record} = knowledgeActivity(core);

  yield* tool({name: "knowledge_list", subject: "all pages", input: {}, ms: 600}, () => {
    const found = pages.list(run.room);
    record(run.reply.id, "list", found, core.now() - startedAt);
    return {output: found.map(({title}) => title).join("\n") || "No pages yet."};
  });
  yield* tool({name: "knowledge_write", subject: TITLE, input: {title: TITLE, note}, ms: 900}, () => {
    // Lists the pages again, so that the note is added to the body as it is at the time of writing
    // and not as it was during the first call. A missing page starts empty: `- a` followed by the
    // note `b` gives two list items.
    const body = `${pages.list(run.room).find(({title}) => title === TITLE)?.body ?? ""}- ${note}\n`;
    const author = {name: run.reply.authorName ?? "Agent", kind: "agent"} as const;
    const saved = pages.save(run.room, author, {title: TITLE, body, summary: "Added a note"});
    record(run.reply.id, "write", [saved], core.now() - startedAt);
    return {output: `Saved revision ${saved.revision}`};
  });
  yield* say(`I saved ${quote(note)} on the knowledge page **${TITLE}**, where later sessions will find it.`);
}
