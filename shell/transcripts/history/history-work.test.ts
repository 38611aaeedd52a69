/*
 * Runs whole history reads over session files of both tools and checks order, limits, deadline and
 * failures together with the notices they cause. Message times count minutes from a fixed start,
 * and the time given to `agents.claude` dates the session, so the expected order does not depend
 * on when the tests run. Two tests replace the clock to trigger an event at a chosen point of the
 * read.
 */
import {renameSync, symlinkSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {type AgentHome, makeAgentHome, readConversations, uuid} from "../testing/sessions.ts";
import {PROJECT_HISTORY_NOTICES} from "./history-context.ts";

let agents: AgentHome;
beforeEach(() => {
  agents = makeAgentHome();
});
afterEach(() => agents[Symbol.dispose]());

const start = Date.parse("2026-03-01T12:00:00.000Z");
const at = (minute: number) => new Date(start + minute * 60_000).toISOString();
/**
 * The index leads the text, so that an assertion can tell which messages survived a cut.
 */
const prompts = (count: number, text = "Hi") =>
  Array.from({length: count}, (_, index) => ({
    type: "user",
    timestamp: at(index),
    message: {content: `${index} ${text}`},
  }));

test("returns no threads and no notices for a checkout without sessions", () => {
  expect(readConversations(agents)).toEqual({threads: [], notices: [], truncated: false});
});

test("sorts the sessions of both tools newest first", () => {
  agents.claude(uuid(1), prompts(1), at(1));
  agents.codex(uuid(2), [
    {type: "event_msg", payload: {type: "user_message", message: "Hi"}, timestamp: at(5)},
  ]);
  agents.claude(uuid(3), prompts(1), at(9));
  expect(readConversations(agents).threads.map(({tool, updatedAt}) => [tool, updatedAt])).toEqual([
    ["claude-code", at(9)],
    ["codex", at(5)],
    ["claude-code", at(1)],
  ]);
});

test("keeps the newest messages of a long session, up to the limit", () => {
  const {messages, messagesPerThread} = PROJECT_HISTORY_LIMITS;
  const sessions = messages / messagesPerThread;
  // `<=` writes one session more than the total allows, and each holds two messages too many, so
  // both the per-thread and the overall limit apply. The quotient has to be whole for the length
  // check below.
  for (let index = 0; index <= sessions; index++)
    agents.claude(uuid(index), prompts(messagesPerThread + 2), at(1_000 - index));
  const {threads, notices, truncated} = readConversations(agents);
  expect(threads).toHaveLength(sessions);
  expect(threads.every(thread => thread.messages.length === messagesPerThread)).toBe(true);
  // Messages 0 and 1 are dropped, which moves `createdAt` to minute 2, yet the title still comes
  // from the first prompt.
  expect(threads[0]).toMatchObject({title: "0 Hi", createdAt: at(2), updatedAt: at(1_000)});
  expect({notices, truncated}).toEqual({notices: [PROJECT_HISTORY_NOTICES.messages], truncated: true});
});

test("keeps the response within the size limit", () => {
  const {messageChars, totalBytes} = PROJECT_HISTORY_LIMITS;
  agents.claude(uuid(1), prompts(300, "x".repeat(messageChars)), at(9));
  agents.claude(uuid(2), prompts(300, "x".repeat(messageChars)), at(8));
  agents.claude(uuid(3), prompts(1), at(7));
  const {threads, notices} = readConversations(agents);
  const sizes = threads.map(thread => JSON.stringify(thread).length);
  const size = sizes.reduce((sum, each) => sum + each, 0);
  expect(size).toBeLessThanOrEqual(totalBytes);
  // Dropping stops as soon as the thread fits, so the unused room stays below about one message;
  // the factor of two leaves space for the JSON around the text.
  expect(size).toBeGreaterThan(totalBytes - 2 * messageChars);
  expect(threads[1]?.messages.at(-1)?.content).toMatch(/^299 x/);
  expect(notices).toEqual([PROJECT_HISTORY_NOTICES.bytes]);
});

test("returns partial results at the deadline", () => {
  // Time passes only when the clock is read, so the budget runs out after a fixed number of
  // checks: the first session is complete, the second is cut short and the third is never started.
  for (let index = 0; index < 3; index++) agents.claude(uuid(index), prompts(10), at(50 - index));
  let now = Date.parse(at(100));
  const {threads, notices, truncated} = readConversations(agents, {
    deadlineMs: 30_000,
    // Each clock read advances one second.
    now: () => (now += 1_000),
  });
  expect(threads).toHaveLength(2);
  expect(threads[0]?.messages).toHaveLength(10);
  expect(threads[1]?.messages.length).toBeLessThan(10);
  expect({notices, truncated}).toEqual({notices: [PROJECT_HISTORY_NOTICES.deadline], truncated: true});
});

test("skips an unreadable session with a notice", () => {
  const path = agents.claude(uuid(1), prompts(1), at(9));
  agents.claude(uuid(2), prompts(1), at(8));
  let clockReads = 0;
  const {threads, notices, truncated} = readConversations(agents, {
    now() {
      // The second clock read happens after the sessions are listed.
      if (++clockReads === 2) {
        // The moved file still holds valid rows, so it is the symlink in its place that must make
        // the read fail.
        renameSync(path, join(agents.home, "moved"));
        symlinkSync(join(agents.home, "moved"), path);
      }
      return start;
    },
  });
  expect(threads.map(({sessionId}) => sessionId)).toEqual([uuid(2)]);
  // A corrupt session is reported through `notice`, not `truncate`, so the flag stays false.
  expect({notices, truncated}).toEqual({
    notices: ["One Claude Code session could not be read and was skipped."],
    truncated: false,
  });
});
