/*
 * Checks how raw sub-agent records from a message become validated records, a tree and the short
 * texts of a row. The tests follow the data: normalizing one record, splitting a message's tool
 * calls between agents and reply, nesting agents by parentId, then wording status, elapsed time
 * and tokens. Fixtures come from testSubagent, which defaults to a complete agent without a
 * parent, so each case spells out just the fields it depends on.
 */
import {describe, expect, test} from "vitest";
import type {MessageOrigin} from "#shared/service/records.ts";
import {testToolCall} from "#src/testing/records.ts";
import {humanizeAgentName, isSpawnToolName, subagentFromSpawnTool} from "./spawned-subagents.ts";
import {normalizeSubagent, type SubagentRecord} from "./subagent-records.ts";
import {
  savedStepsNote,
  subagentDetailLine,
  subagentMeta,
  subagentNowText,
  tokenText,
} from "./subagent-texts.ts";
import {buildSubagentTree, extractSubagents, runWorkingLabel, type SubagentNode} from "./subagent-tree.ts";
import {atSecond, RUN_START, testSubagent} from "./testing/records.ts";

const origin: MessageOrigin = {tool: "codex", sessionId: "s", importedAt: atSecond(0)};
/**
 * Writes a tree as text, with children in parentheses: a root a with child c, followed by a root
 * b, reads "a(c), b".
 */
const outline = (nodes: readonly SubagentNode[]): string =>
  nodes.map(({name, children}) => (children.length ? `${name}(${outline(children)})` : name)).join(", ");

describe("records", () => {
  test("a record needs a valid id and a name", () => {
    // The objects fail in turn on an id with a space, a name that is blank once the NUL character
    // is gone, and a name that is not a string.
    for (const raw of [
      null,
      "a",
      [],
      {id: "a b", name: "A"},
      {id: "a", name: " \u0000 "},
      {id: "a", name: 1},
    ])
      expect(normalizeSubagent(raw)).toBeUndefined();
  });

  test("malformed fields are dropped one by one", () => {
    // A bad field must not cost the whole record. An agent that is its own parent loses the
    // parent, 604_800_001 is one millisecond over seven days, and month 13 removes the activity's
    // time but not its label. Zero tokens are a legitimate count and stay, as does an end time
    // whose offset has no colon.
    const raw = {
      id: "a",
      parentId: "a",
      name: "n".repeat(130),
      status: "dreaming",
      task: "one\r\ntwo",
      tokens: 0,
      toolUses: 1.5,
      durationMs: 604_800_001,
      startedAt: "2026-01-01",
      endedAt: "2026-01-01T00:00+0100",
      lastActivity: {label: " Reading\n", at: "2026-13-01T00:00Z"},
      launchId: "call\n1",
      effort: "heroic",
      derived: 1,
    };
    // toEqual ignores keys that are undefined, so a dropped field may be absent or undefined. The
    // name is cut to 120 characters, the ellipsis included.
    expect(normalizeSubagent(raw)).toEqual({
      id: "a",
      parentId: null,
      name: `${"n".repeat(119)}…`,
      status: "unknown",
      task: "one\ntwo",
      tokens: 0,
      endedAt: raw.endedAt,
      lastActivity: {label: "Reading"},
    });
  });
});

describe("extraction", () => {
  test("splits calls between the agents and the reply, and drops launching calls", () => {
    // The second "a" is a duplicate and 7 is no record, so one agent remains. The call "launch" is
    // named by that agent's launchId and appears neither in its steps nor in the reply's tools.
    // "constructor" matches no agent, and guards against a lookup that finds inherited object
    // properties.
    const message = {
      agents: [
        testSubagent("a", {status: "running", launchId: "launch"}),
        testSubagent("a", {name: "Copy"}),
        7,
      ],
      tools: [
        testToolCall({id: "launch", agentId: "a"}),
        testToolCall({id: "step", agentId: "a", status: "running", title: "\nbash: make\nmore"}),
        testToolCall({id: "stray", agentId: "constructor"}),
      ],
    };
    const {agents, steps, ownTools} = extractSubagents(message);
    expect(agents).toMatchObject([{name: "a", lastActivity: {label: "bash: make"}}]);
    expect(steps.get("a")).toMatchObject([{id: "step", verified: true}]);
    expect(ownTools).toMatchObject([{id: "stray"}]);
    expect(runWorkingLabel(message)).toBe("Working… · 1 subagent");
  });

  test("derives agents from spawn calls, but only for an imported reply without valid records", () => {
    const title =
      'Task {"description": "Review the diff", "prompt": " Look closely ", "subagent_type": "critic"}';
    const tools = [testToolCall({id: "1", name: "Task", title})];
    // Without an origin nothing is derived, and toBe requires the very same array back, not a
    // copy.
    expect(extractSubagents({tools}).ownTools).toBe(tools);
    // The empty object is not a valid record, so it does not prevent the derivation. The harness
    // comes from the origin's tool.
    expect(extractSubagents({tools, origin, agents: [{}]})).toMatchObject({
      ownTools: [],
      agents: [
        {
          id: "tool:1",
          name: "Review the diff",
          task: "Look closely",
          kind: "critic",
          status: "unknown",
          harness: "codex",
        },
      ],
    });
  });

  // Titles can end in the middle of their JSON, so the name must be found without parsing the
  // whole. An invalid escape such as \q leaves the text as written, and a message that is cut off
  // does not serve as a name.
  test.each([
    [String.raw`spawn_agent {"task_name": "Say \"hi\"", "message": "cut of`, 'Say "hi"'],
    [String.raw`spawn_agent {"description": "bad \q escape", "pro`, String.raw`bad \q escape`],
    ['functions.spawn_agent {"message": "cut of', "Subagent"],
    ["spawn_agent", "Subagent"],
    ["spawn_agent code-reviewer", "Code reviewer"],
  ])("names the agent spawned by %s", (title, name) => {
    expect(subagentFromSpawnTool(testToolCall({name: "functions.spawn_agent", title})).name).toBe(name);
  });

  test("recognizes spawn tools and humanizes names", () => {
    const names = [
      "functions.spawn_agent",
      "Task",
      "x__agent",
      "mcp__server__agent",
      "a.mcp__x__task",
      "tasks",
    ];
    // A prefix ending in a dot or a double underscore is allowed before the tool's name, but not
    // an mcp__ prefix, even behind another prefix.
    expect(names.filter(isSpawnToolName)).toEqual(names.slice(0, 3));
    expect(["agents/explorePlanner/", "QA_checker", "as it_is"].map(humanizeAgentName)).toEqual([
      "Explore planner",
      "QA checker",
      "as it_is",
    ]);
  });
});

describe("tree", () => {
  test("agents on a cycle and orphans become roots", () => {
    // Here a and b are each other's parent, so both lose the link and become roots, while c and d
    // still hang below a. The parent "gone" does not exist, which makes orphan a root too.
    const parents = {c: "a", a: "b", b: "a", orphan: "gone", d: "c"};
    const agents = Object.entries(parents).map(([id, parentId]) => testSubagent(id, {parentId}));
    expect(outline(buildSubagentTree(agents))).toBe("a(c(d)), b, orphan");
  });

  // A nickname is added only where names clash, and numbers follow where it cannot tell agents
  // apart. "plore" is already part of "Explore" and so counts as no nickname.
  test.each([
    [["Ada", "Bo", undefined], "Explore · Ada, Explore · Bo, Explore"],
    [["Ada", "Ada", "Bo"], "Explore 1, Explore 2, Explore · Bo"],
    [["plore", undefined], "Explore 1, Explore 2"],
    [["Ada"], "Explore"],
  ])("disambiguates same-named agents with the nicknames %j", (nicknames, expected) => {
    const agents = nicknames.map((nickname, index) => testSubagent(`a${index}`, {name: "Explore", nickname}));
    expect(outline(buildSubagentTree(agents))).toBe(expected);
  });
});

describe("row texts", () => {
  const node = (overrides: Partial<SubagentRecord>, children: SubagentNode[] = []): SubagentNode => ({
    agent: testSubagent("Reviewer", overrides),
    name: "Reviewer",
    steps: [{kind: "tool", id: "call", tool: testToolCall(), verified: false}],
    level: 1,
    children,
  });

  test("describe what the agent is doing", () => {
    expect(subagentNowText(node({status: "running"}))).toBe("bash: ls");
    // Only the child that is starting counts as working; the other has the default status
    // "complete".
    expect(subagentNowText(node({status: "waiting"}, [node({status: "starting"}), node({})]))).toBe(
      "Waiting on 1 subagent",
    );
    expect(subagentNowText(node({status: "error", error: "No disk\nat all"}))).toBe("Failed · No disk");
    expect(subagentDetailLine(node({kind: "Reviewer", effort: "max", nickname: "Bo"}))).toBe(
      "Max effort · Bo",
    );
  });

  test("report elapsed time and saved steps", () => {
    const times = {startedAt: atSecond(0), endedAt: atSecond(5)};
    const elapsed = (overrides: Partial<SubagentRecord>) =>
      subagentMeta(node({...times, ...overrides}), RUN_START + 9000).elapsedMs;
    // With both times known the result is 5000 - 0. A reported duration leaves no elapsed time to
    // return.
    expect([{}, {durationMs: 800}].map(elapsed)).toEqual([5000, undefined]);
    // A running agent is measured up to now, ignoring its end time. One with an unknown status
    // gets no elapsed time, even with both times present.
    expect([elapsed({status: "running"}), elapsed({status: "unknown"})]).toEqual([9000, undefined]);
    // The 2 are the node's own step and the call that launched the child with a launchId, as
    // launching calls are not kept among the steps.
    expect(savedStepsNote(node({toolUses: 12}, [node({launchId: "x"}), node({})]))).toBe(
      "The first 2 of 12 steps were saved.",
    );
    expect(savedStepsNote(node({toolUses: 1}))).toBeUndefined();
  });

  test("abbreviate token counts", () => {
    // Rounding must carry into the next form: 9960 reads 10k rather than 10.0k, and 999_950 reads
    // 1M rather than 1000k.
    expect([1, 999, 1234, 9960, 340_000, 999_950, 1e10].map(tokenText).join(", ")).toBe(
      "1 token, 999 tokens, 1.2k tokens, 10k tokens, 340k tokens, 1M tokens, 10B tokens",
    );
  });
});
