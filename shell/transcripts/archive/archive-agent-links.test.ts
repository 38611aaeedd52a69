import {linkSync, rmSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {afterEach, beforeEach, expect, test} from "vitest";
import {type AgentHome, makeAgentHome, type Row, uuid} from "../testing/sessions.ts";
import {linkText} from "./archive-agent-links.ts";
import {CHECKOUT, listAll, openArchive, readAll} from "./testing/archive.ts";

let agents: AgentHome;
beforeEach(() => {
  agents = makeAgentHome();
});
afterEach(() => agents[Symbol.dispose]());

const prompt = {type: "user", message: {role: "user", content: "Hi"}};

async function listOnly(): Promise<{readonly agent: unknown; readonly subagent: boolean}> {
  const {sources} = await listAll(openArchive(agents));
  const [source] = sources;
  if (!source || sources.length > 1) throw new Error(`${sources.length} sources were listed.`);
  return {agent: source.agent, subagent: source.subagent};
}

test("links a Codex sub-agent to its parent session", async () => {
  const spawn = {parent_thread_id: uuid(2), depth: 2, agent_nickname: "Ada", agent_role: "reviewer"};
  const cases: readonly (readonly [object, unknown])[] = [
    [
      {parent_thread_id: uuid(3), agent_nickname: "  Grace \n H.", source: {subagent: {thread_spawn: spawn}}},
      {parentSessionId: uuid(3), agentId: uuid(1), name: "Grace H.", kind: "reviewer", depth: 2},
    ],
    [
      {
        parent_thread_id: "main",
        source: {subagent: {thread_spawn: {...spawn, depth: 17}}},
        subagent_history_start_ordinal: 10,
      },
      {parentSessionId: uuid(2), agentId: uuid(1), name: "Ada", kind: "reviewer", ownHistoryStartLine: 11},
    ],
    [{parent_thread_id: uuid(1)}, undefined],
    [{thread_source: "subagent", subagent_history_start_ordinal: 0}, undefined],
  ];
  for (const [meta, agent] of cases) {
    agents.codex(uuid(1), [], {meta});
    expect(await listOnly()).toStrictEqual({subagent: true, agent});
  }
});

test("accepts a forked session's inherited history only before its own rows", async () => {
  const parentMeta = {type: "session_meta", payload: {id: uuid(2), cwd: agents.checkout}};
  const turn = {type: "turn_context", payload: {cwd: agents.checkout}};
  const meta = {parent_thread_id: uuid(2), subagent_history_start_ordinal: 3};
  const archive = openArchive(agents);
  const read = async (rows: readonly Row[]) => {
    agents.codex(uuid(1), rows, {meta});
    const [source] = (await listAll(archive)).sources;
    if (!source) throw new Error("The session was not listed.");
    return readAll(archive, source);
  };
  expect((await read([turn, parentMeta, turn])).records).toHaveLength(4);
  await expect(read([turn, turn, parentMeta])).rejects.toMatchObject({code: "FOREIGN_SOURCE"});
});

test("links a Claude Code sub-agent by its path and sibling files", async () => {
  agents.claude(uuid(1), [prompt]);
  const alone = agents.claudeAgent(uuid(1), "a1", [prompt]);
  writeFileSync(
    alone.replace(".jsonl", ".meta.json"),
    JSON.stringify({
      description: "d".repeat(130),
      agentType: "explorer",
      toolUseId: "toolu_1",
      parentAgentId: "a b",
      spawnDepth: 1,
    }),
  );
  const member = agents.claudeAgent(uuid(1), "b2", [prompt], "run-1");
  const journal = [
    {type: "started", agentId: "b2", label: "Check", phase: "one"},
    {type: "result", agentId: "b2", result: "secret"},
    {type: "failed", agentId: "b2", phase: "two"},
  ];
  writeFileSync(
    join(member, "../journal.jsonl"),
    `${journal.map(row => JSON.stringify(row)).join("\n")}\n{"type":"re`,
  );
  agents.claudeAgent(uuid(1), "c3", [prompt], "run-2");
  agents.claudeAgent(uuid(1), "d".repeat(65), [prompt]);

  const {sources, issues} = await listAll(openArchive(agents));
  expect(issues).toEqual([]);
  const links = sources.filter(({subagent}) => subagent).map(({agent}) => agent);
  const parentSessionId = uuid(1);
  expect(links).toStrictEqual([
    {
      parentSessionId,
      agentId: "a1",
      name: "d".repeat(120),
      kind: "explorer",
      launchToolUseId: "toolu_1",
      depth: 1,
    },
    undefined,
    {
      parentSessionId,
      agentId: "b2",
      workflowId: "run-1",
      journal: {status: "error", label: "Check", phase: "two"},
    },
    {parentSessionId, agentId: "c3", workflowId: "run-2"},
  ]);

  const meta = alone.replace(".jsonl", ".meta.json");
  for (const corrupt of [
    () => writeFileSync(meta, JSON.stringify({description: "d".repeat(16_384)})),
    () => writeFileSync(meta, "{"),
    () => {
      writeFileSync(meta, '{"description":"Name"}');
      linkSync(meta, join(agents.home, "second-name"));
    },
  ]) {
    corrupt();
    const again = await listAll(openArchive(agents));
    expect(again.sources[1]?.agent).toEqual({parentSessionId, agentId: "a1"});
  }
});

test("accepts a sub-agent in a subfolder when its parent session belongs to the checkout", async () => {
  const cwd = join(agents.checkout, ".worktrees/gone");
  const parent = agents.claude(uuid(1), [prompt]);
  agents.claudeAgent(uuid(1), "a1", [{...prompt, cwd}, prompt]);
  agents.claudeAgent(uuid(1), "b2", [prompt]);
  const archive = openArchive(agents);
  const {sources} = await listAll(archive);
  expect(sources.map(({agent}) => agent?.agentId)).toEqual([undefined, "a1", "b2"]);
  const [, child] = sources;
  if (!child) throw new Error("The agent was not listed.");
  expect((await readAll(archive, child)).records).toHaveLength(2);

  rmSync(parent);
  const without = await archive.list(CHECKOUT, {});
  expect(without.sources.map(({agent}) => agent?.agentId)).toEqual(["b2"]);
  expect(without.issues).toEqual([{tool: "claude-code", code: "FOREIGN_SOURCE"}]);
});

test("identifies a shared parent session once per page", async () => {
  agents.claude(uuid(1), [prompt]);
  for (let index = 10; index < 30; index++) agents.claudeAgent(uuid(1), `a${index}`, [prompt]);
  const {pages} = await listAll(openArchive(agents), 32);
  // A page examines eight files, one of which is the parent session.
  expect(pages.map(({sources}) => sources.length)).toEqual([7, 7, 7, 0]);
});

test("sanitises display text to one line of limited length", () => {
  expect(linkText(" a\u0000 \n b ", 10)).toBe("a b");
  expect(linkText("\u{1f41f}\u{1f41f}\u{1f41f}", 2)).toBe("\u{1f41f}\u{1f41f}");
  expect(linkText("password=hunter2!", 14)).toBe("password=[reda");
  for (const nothing of [" \n", 7, null]) expect(linkText(nothing, 10)).toBeUndefined();
});
