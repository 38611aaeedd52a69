/*
 * Checks the Codex side of the history reader by writing rollout files and reading them back
 * through readConversations. Builders produce the two shapes in which one turn can appear, events
 * and response items, so tests can mix them or use one alone. The later tests cover which files
 * count as the checkout's own sessions, where titles come from, and how limits and a broken ledger
 * are reported.
 */
import {mkdirSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {type AgentHome, makeAgentHome, type Row, readConversations, uuid} from "../testing/sessions.ts";

let agents: AgentHome;
beforeEach(() => {
  agents = makeAgentHome();
});
afterEach(() => agents[Symbol.dispose]());

/**
 * The type is put first in the payload because the parser's skip pattern looks for it directly
 * after the opening brace.
 */
const event = (type: string, payload: object, row: object = {}) => ({
  type: "event_msg",
  payload: {type, ...payload},
  ...row,
});
const item = (type: string, fields: object) => event("item_completed", {item: {type, ...fields}});
const response = (type: string, payload: object) => ({type: "response_item", payload: {type, ...payload}});
/**
 * Each text becomes its own block, which lets a test mix injected and typed text in one message.
 */
const messageItem = (role: string, ...texts: string[]) =>
  response("message", {role, content: texts.map(text => ({type: "text", text}))});

function readOne(rows: readonly Row[]) {
  agents.codex(uuid(1), rows);
  const {threads, notices} = readConversations(agents);
  expect(notices).toEqual([]);
  // The empty object lets a missing thread fail in the test's own assertion instead of on
  // destructuring.
  const {messages, ...thread} = threads[0] ?? {};
  return {
    thread,
    // Only roles, content and tools matter here.
    turns: messages?.map(({role, content, tools}) => [
      role,
      content,
      ...(tools ?? []).map(({title}) => title),
    ]),
    messages,
  };
}

test("reads only events when a session has them", () => {
  // The prompt and the final answer are each logged more than once, and call c1 appears both as an
  // item and as a function call. The commentary message must not appear as a reply.
  const {thread, turns, messages} = readOne([
    {type: "turn_context", payload: {model: "model-1"}},
    messageItem("user", "Fix it"),
    event("user_message", {message: "Fix it"}, {timestamp: "2026-03-01T12:01:00Z"}),
    item("UserMessage", {content: [{type: "text", text: "Fix it"}]}),
    event("agent_reasoning", {text: "Hm"}),
    event("agent_message", {message: "Looking", phase: "commentary"}),
    item("command_execution", {id: "c1", command: ["make", "test"]}),
    response("function_call", {call_id: "c1", name: "shell", arguments: '{"command":"make test"}'}),
    item("fileChange", {changes: [{path: "a.ts"}, {path: ""}, {path: "b.ts"}]}),
    event("agent_message", {message: "Done", phase: null}),
    item("agentMessage", {content: [{type: "text", text: "Done"}], phase: "final_answer"}),
    item("mcpToolCall", {server: "docs", tool: "find"}),
    item("webSearch", {query: "why"}),
  ]);
  expect(thread).toMatchObject({tool: "codex", sessionId: uuid(1), title: "Fix it"});
  // The first two steps come before "Done" and attach to it. The last two have no reply after
  // them, so they form a closing message without text. The empty path is left out of the file
  // list.
  expect(turns).toEqual([
    ["user", "Fix it"],
    ["assistant", "Done", "command make test", "file change a.ts, b.ts"],
    ["assistant", "", "mcp tool docs.find", "web search why"],
  ]);
  // The empty object matches any step, but the array still fixes the number of steps at two.
  expect(messages?.[1]).toMatchObject({model: "model-1", tools: [{id: "c1", name: "command"}, {}]});
});

test("falls back to response items for older sessions", () => {
  // With no events present, response items supply everything. Both blocks of the first message are
  // injected, so it yields no prompt, while the third row loses only its first block.
  const {turns, thread} = readOne([
    messageItem("user", "<environment_context cwd='x'>", "# AGENTS.md instructions for x"),
    messageItem("developer", "Rules"),
    messageItem("user", "<user_notes>", "Add a page"),
    response("function_call", {call_id: "c1", arguments: {path: "a", deep: [1]}}),
    response("custom_tool_call", {name: "patch", input: "*** Begin"}),
    response("local_shell_call", {id: "c3", action: {command: ["ls", "-l"]}}),
    response("function_call_output", {call_id: "c1", output: "ok"}),
    messageItem("assistant", "Added", "it"),
  ]);
  expect(thread).toMatchObject({title: "Add a page"});
  // All three calls attach to the reply that follows them. A call without a name is shown as
  // "tool", and object arguments are shown as JSON.
  expect(turns).toEqual([
    ["user", "Add a page"],
    ["assistant", "Added\nit", 'tool {"path":"a","deep":[1]}', "patch *** Begin", "shell ls -l"],
  ]);
});

test("reads only the checkout's sessions, with their custom titles", () => {
  const hi = [event("user_message", {message: "Hi"})];
  const root = join(agents.home, ".codex");
  agents.codex(uuid(1), hi, {day: "2026/03/01"});
  // Session 2 has a parent, session 3 ran in a subfolder and session 4 is in the ledger below, so
  // none of them is expected. The folder "3" for session 5 isn't a two-digit month and isn't
  // visited.
  agents.codex(uuid(2), hi, {day: "2026/03/02", meta: {parent_thread_id: uuid(1)}});
  agents.codex(uuid(3), hi, {day: "2026/03/03", meta: {cwd: join(agents.checkout, "src")}});
  agents.codex(uuid(4), hi, {day: "2026/03/04"});
  agents.codex(uuid(5), hi, {day: "2026/3/05"});
  // Without an id in its metadata, session 6 must be identified from its file name.
  agents.codex(uuid(6), hi, {day: "2026/03/06", meta: {id: undefined}});
  // This file claims the id of session 1. Files are read newest first, so it is the one kept for
  // that id and the file from 03/01 becomes the duplicate.
  agents.codex(uuid(7), hi, {day: "2026/03/07", meta: {id: uuid(1)}});
  // The index may name a session twice; the later line wins, with its whitespace tidied.
  writeFileSync(
    join(root, "session_index.jsonl"),
    `{"id":"${uuid(1)}","thread_name":"Old"}\n{"id":"${uuid(1)}","thread_name":" The  page "}\n`,
  );
  const ledger = join(root, "external_agent_session_imports.json");
  // The record sits two arrays deep and must still be found.
  writeFileSync(ledger, JSON.stringify({imports: [[{imported_thread_id: uuid(4)}]]}));
  const read = () => {
    const {threads, notices} = readConversations(agents);
    // Sorting puts the ids in a fixed order, so the comparison doesn't depend on file times.
    return {found: threads.map(({sessionId, title}) => [sessionId, title]).sort(), notices};
  };
  const own = [
    [uuid(1), "The page"],
    [uuid(6), "Hi"],
  ];
  expect(read()).toEqual({found: own, notices: []});

  // With an unreadable ledger, session 4 can't be recognised as a copy. It reappears, along with a
  // notice saying why.
  writeFileSync(ledger, "{");
  expect(read()).toEqual({
    found: [own[0], [uuid(4), "Hi"], own[1]],
    notices: [
      "Codex's import ledger could not be read, so Claude Code sessions mirrored into Codex may appear twice.",
    ],
  });
});

test("limits the files examined and reports truncation", () => {
  const day = join(agents.home, ".codex/sessions/2026/03/01");
  mkdirSync(day, {recursive: true});
  // Empty files yield no session but still count as examined. They use up the limit of 2,000, so
  // the valid session in the older folder is never reached.
  for (let index = 0; index < 2_000; index++) writeFileSync(join(day, `rollout-x${index}.jsonl`), "");
  agents.codex(uuid(1), [event("user_message", {message: "Hi"})], {day: "2026/02/01"});
  expect(readConversations(agents)).toEqual({
    threads: [],
    notices: [
      "Codex has more session files than can be reviewed in one import; only the newest were checked.",
    ],
    truncated: true,
  });
});
