/*
 * Exercises the Claude side of the history reader by writing session files and reading them back.
 * Row builders shape the JSON rows, the agent home writes them to disk, and the results come from
 * readConversations or claudeSessions; only the wrapper test calls its function directly. Each
 * test gets its own agent home through the shared `agents` variable, set up before it and disposed
 * of after, so files from one test can't show up in another.
 */
import {mkdirSync, renameSync, symlinkSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {type AgentHome, makeAgentHome, type Row, readConversations, uuid} from "../testing/sessions.ts";
import {claudeSessions} from "./claude-session-listing.ts";
import {withoutWrappers} from "./claude-wrappers.ts";

let agents: AgentHome;
beforeEach(() => {
  agents = makeAgentHome();
});
afterEach(() => agents[Symbol.dispose]());

/**
 * Minutes don't carry into hours, so the argument must stay within 0 to 59: at(1) is 12:01 and
 * at(40) is 12:40.
 */
const at = (minute: number) => `2026-03-01T12:${String(minute).padStart(2, "0")}:00.000Z`;
const user = (content: unknown, row: object = {}) => ({
  type: "user",
  message: {role: "user", content},
  ...row,
});
/**
 * An undefined id makes a reply that no other row can join. `row` is spread last, so a test can
 * override any outer field.
 */
const reply = (id: string | undefined, content: unknown, row: object = {}) => ({
  type: "assistant",
  message: {id, role: "assistant", model: "model-1", content},
  ...row,
});
const text = (value: string) => ({type: "text", text: value});

/**
 * The file time at(30) differs from the row times used in the tests, which makes it recognisable
 * when it serves as the fallback. Expecting no notices means an unexpectedly truncated read fails
 * here.
 */
function readOne(rows: readonly Row[]) {
  agents.claude(uuid(1), rows, at(30));
  const {threads, notices} = readConversations(agents);
  expect(notices).toEqual([]);
  return threads[0];
}

test("reads a session's prompts and replies", () => {
  // Most rows here must vanish: the reminder leaves an empty prompt, the tool result has no typed
  // text, and the meta, foreign-folder and foreign-session rows are refused. The spaced row lacks
  // the exact text `"type":"user"`, so it isn't parsed, and the last row is JSON cut off halfway.
  const thread = readOne([
    {type: "summary", summary: "Not a title"},
    user("<system-reminder>Be brief</system-reminder>"),
    user("Fix the  \n build<bash-stdout>output without an end"),
    reply("m1", [{type: "thinking", thinking: "Hm"}, text("Looking.")], {timestamp: at(1)}),
    reply("m1", [
      {type: "tool_use", id: "t1", name: "Bash", input: {command: "make\ttest", description: "Test"}},
    ]),
    user([{type: "tool_result", tool_use_id: "t1", content: "ok"}]),
    user("Injected", {isMeta: true}),
    // The listing reads only the start of the file.
    {type: "progress", filler: "x".repeat(131_072)},
    user("Elsewhere", {cwd: agents.home}),
    user("Another session's", {sessionId: uuid(2)}),
    reply("m1", [text("Done."), {type: "tool_use", id: "t1"}]),
    reply(undefined, "Bye", {timestamp: "soon"}),
    '{"type": "user", "spaced": true}\n',
    user("Last", {timestamp: at(40)}),
    '{"type":"user","message":',
  ]);
  // The three m1 rows become one message dated by the first of them, although other rows lie
  // between. The second tool use repeats id t1 and so receives a generated one. "Bye" has an
  // unusable timestamp and takes the file time, at(30).
  expect(thread).toEqual({
    tool: "claude-code",
    sessionId: uuid(1),
    title: "Fix the build",
    createdAt: at(0),
    updatedAt: at(40),
    messages: [
      {role: "user", content: "Fix the  \n build", createdAt: at(0)},
      {
        role: "assistant",
        content: "Looking.\n\nDone.",
        createdAt: at(1),
        model: "model-1",
        tools: [
          {id: "t1", name: "Bash", title: "Bash make test"},
          {id: expect.stringMatching(/^[\da-f-]{36}$/), name: "tool", title: "tool"},
        ],
      },
      {role: "assistant", content: "Bye", createdAt: at(30), model: "model-1", tools: []},
      {role: "user", content: "Last", createdAt: at(40)},
    ],
  });
});

test("uses the custom title, then the first prompt, then the tool's name", () => {
  // The title row has no session id and comes after the prompt, yet it wins, because titles are
  // taken before the id and folder checks.
  const named = {type: "custom-title", customTitle: " The\nbuild ", sessionId: undefined};
  expect(readOne([user("Hi"), named])?.title).toBe("The build");
  expect(readOne([reply("m1", "Hello")])?.title).toBe("Claude Code session");
});

test("strips injected wrapper blocks in linear time", () => {
  // A block ends only at a closing tag of its own name, and at the first one, so a surplus closing
  // tag stays in the text. `<command>` stays too, since the pattern needs a hyphen and a suffix
  // after "command".
  const cases = {
    "a<command-name>x</command-name>b<command-args a=1>y</command-args>c": "abc",
    "a<system-reminder>x</task-notification>y</system-reminder>b": "ab",
    "a<bash-stdout>x<bash-stdout>y</bash-stdout>b</bash-stdout>": "ab</bash-stdout>",
    "a<local-command-stdout>x": "a",
    "a <b>c</b> <command>d</command>": "a <b>c</b> <command>d</command>",
    "a<system-reminder x": "a",
  };
  for (const [given, expected] of Object.entries(cases)) expect(withoutWrappers(given)).toBe(expected);

  // Each input repeats a different failure: openings without ">", openings whose closing tag has
  // another name, 170 distinct names that are never closed, and openings all followed by their
  // closings.
  const hostile = [
    "<system-reminder ".repeat(60_000),
    `${"<system-reminder>".repeat(60_000)}</task-notification>`,
    Array.from(
      {length: 40_000},
      (_, index) => `<command-${"abcdefghij"[index % 10]}${"k".repeat(index % 17)}>`,
    ).join(""),
    `${"<bash-input>".repeat(50_000)}${"</bash-input>".repeat(50_000)}`,
  ];
  // CPU time is measured instead of elapsed time, so waiting for other processes doesn't count
  // against the limit.
  const start = process.cpuUsage();
  for (const given of hostile) withoutWrappers(given);
  // In microseconds of CPU. Linear time is milliseconds here; quadratic would be minutes.
  expect(process.cpuUsage(start).user).toBeLessThan(2_000_000);
});

const listed = () => claudeSessions(agents.checkout, join(agents.home, ".claude"));

test("lists only sessions that ran in exactly this folder", () => {
  const elsewhere = join(agents.home, "second");
  symlinkSync(agents.checkout, elsewhere);
  agents.claude(uuid(1), [user("Hi"), {type: "custom-title", customTitle: "My\u0000 title"}], at(1));
  // The folder is reached through a symlink but resolves to the checkout, so this session is
  // listed. Without a custom title, the listing shows the first eight characters of the id.
  agents.claude("ABCDEF00-0000-4000-8000-000000000002", [user("Hi", {cwd: elsewhere})], at(2));
  mkdirSync(join(agents.checkout, "src"));
  agents.claude(uuid(3), [user("Hi", {cwd: join(agents.checkout, "src")})]);
  // The file is named for session 4 while its row claims session 1, so it is left out.
  agents.claude(uuid(4), [user("Hi", {sessionId: uuid(1)})]);
  agents.claude(uuid(5), [{type: "x", filler: "x".repeat(131_072), cwd: undefined}, user("Hi")]);
  agents.claude(uuid(6), [user("Hi", {isSidechain: true})]);
  expect(listed()).toEqual({
    sessions: [
      {
        id: "ABCDEF00-0000-4000-8000-000000000002",
        title: "Claude Code session ABCDEF00",
        updatedAt: at(2),
      },
      {id: uuid(1), title: "My title", updatedAt: at(1)},
    ],
    notice: "Some sessions could not be matched safely to this exact checkout.",
  });

  // The same files behind a symlinked configuration folder must not be listed.
  renameSync(join(agents.home, ".claude"), join(agents.home, "moved"));
  symlinkSync(join(agents.home, "moved"), join(agents.home, ".claude"));
  expect(listed()).toEqual({
    sessions: [],
    notice: "No readable Claude Code session metadata was found for this checkout.",
  });
});

test("keeps the newest sessions when there are more than the limit", () => {
  // Name order is the reverse of time order, and readdir follows neither.
  for (let index = 0; index < 130; index++)
    agents.claude(uuid(index), [user("Hi")], new Date(Date.parse(at(0)) - index * 60_000).toISOString());
  const {sessions, notice} = listed();
  // Session 0 is the newest and each later index is a minute older, so the 100 kept are 0 to 99 in
  // that order.
  expect(sessions.map(({id}) => id)).toEqual(Array.from({length: 100}, (_, index) => uuid(index)));
  expect(notice).toBe("Some sessions could not be matched safely to this exact checkout.");

  const {threads, notices} = readConversations(agents);
  expect(threads.map(({sessionId}) => sessionId)).toEqual(
    Array.from({length: 50}, (_, index) => uuid(index)),
  );
  expect(notices).toEqual(["Only the 50 most recent sessions were imported."]);
});
