/*
 * Works out which sub-agents a reply has, which tool calls belong to each, and how the agents
 * nest. Extraction takes reported records, or derives them from spawn calls, and yields a flat
 * list plus steps by agent id; the tree builder accepts both, while the counts need only the list.
 * Ids tie it together: `launchId` points to the call that started an agent, a tool's `agentId` to
 * the agent that made the call, and `parentId` to the agent above.
 */
import type {Message, ToolCall} from "#shared/service/records.ts";
import {countText, firstLine, shortLine} from "#src/lib/text/text-limits.ts";
import {isSpawnToolName, subagentFromSpawnTool} from "./spawned-subagents.ts";
import {
  isWorking,
  normalizeSubagent,
  SUBAGENT_LIMITS,
  type SubagentRecord,
  type SubagentStatus,
} from "./subagent-records.ts";

export interface AgentStep {
  readonly kind: "tool";
  readonly id: string;
  readonly tool: ToolCall;
  /** False for steps reconstructed from an imported transcript. */
  readonly verified: boolean;
}

/** Keyed by agent id. */
export type AgentSteps = ReadonlyMap<string, readonly AgentStep[]>;

export interface MessageAgents {
  readonly agents: readonly SubagentRecord[];
  readonly steps: AgentSteps;
  /** The calls that the reply made itself. */
  readonly ownTools: readonly ToolCall[];
}

export interface SubagentNode {
  readonly agent: SubagentRecord;
  /** Distinguishes agents that share a name. */
  readonly name: string;
  readonly steps: readonly AgentStep[];
  /** 1 for a root. */
  readonly level: number;
  readonly children: readonly SubagentNode[];
}

/**
 * The fields do not add up to the total: `attention` overlaps `working`, and agents of unknown
 * status appear in `total` alone.
 */
export interface SubagentStats {
  readonly total: number;
  readonly working: number;
  /** Agents awaiting approval; they also count as working. */
  readonly attention: number;
  readonly done: number;
  readonly failed: number;
  readonly stopped: number;
}

type AgentSource = Pick<Message, "tools" | "agents" | "origin">;

/** Shared, so that memoized views see the same props for every reply without sub-agents. */
const NO_AGENTS: MessageAgents = {agents: [], steps: new Map(), ownTools: []};

/** The first agent of each id wins. */
function indexById(agents: readonly SubagentRecord[]): Map<string, SubagentRecord> {
  const byId = new Map<string, SubagentRecord>();
  for (const agent of agents) if (!byId.has(agent.id)) byId.set(agent.id, agent);
  return byId;
}

function readAgents({tools = [], agents, origin}: AgentSource): SubagentRecord[] {
  // Records that cannot be normalized are dropped one by one, without affecting the others.
  const reported = Array.isArray(agents) ? agents.flatMap(raw => normalizeSubagent(raw) ?? []) : [];
  // Derivation is a last resort: one valid reported record is enough to skip it, and a reply
  // without an origin never gets derived agents.
  if (reported.length > 0 || !origin) return reported;
  return tools
    .filter(({name}) => isSpawnToolName(name))
    .map(call => subagentFromSpawnTool(call, origin.tool));
}

function withLastActivity(agent: SubagentRecord, steps: readonly AgentStep[] = []): SubagentRecord {
  // Only a running agent without a reported activity gets one, so what the service reported is
  // never replaced.
  if (agent.status !== "running" || agent.lastActivity) return agent;
  const title = steps.findLast(({tool}) => tool.status === "running")?.tool.title ?? "";
  const label = shortLine(firstLine(title), SUBAGENT_LIMITS.activity);
  return label ? {...agent, lastActivity: {label}} : agent;
}

/** Splits a reply's tool calls between its sub-agents and the reply itself. Memoize on the three fields it reads. */
export function extractSubagents(message: AgentSource): MessageAgents {
  // A missing tool list becomes the shared empty array, which keeps its identity between calls.
  const {tools = NO_AGENTS.ownTools} = message;
  const byId = indexById(readAgents(message));
  if (byId.size === 0) return {...NO_AGENTS, ownTools: tools};

  const agents = [...byId.values()];
  // May contain undefined for agents without a launch call, which matches no tool id.
  const launchIds = new Set(agents.map(({launchId}) => launchId));
  // Every agent gets a list, even an empty one. The loop below relies on this, as a missing entry
  // means that the agent is not known.
  const steps = new Map(agents.map(({id}): [string, AgentStep[]] => [id, []]));
  const ownTools: ToolCall[] = [];
  for (const tool of tools) {
    // The launching call goes to neither side, because the agent's own row stands for it.
    if (launchIds.has(tool.id)) continue;
    // A call without an agent id, or with the id of an agent not listed, stays with the reply and
    // is not lost.
    const agentSteps = steps.get(tool.agentId ?? "");
    if (agentSteps) agentSteps.push({kind: "tool", id: tool.id, tool, verified: !message.origin});
    else ownTools.push(tool);
  }
  // Activities are filled in last, since they are read from the steps collected above.
  return {agents: agents.map(agent => withLastActivity(agent, steps.get(agent.id))), steps, ownTools};
}

/** Disambiguates agents with the same name by nickname where that is unambiguous, otherwise by number. */
function subagentDisplayNames(agents: readonly SubagentRecord[]): Map<string, string> {
  const names = new Map<string, string>();
  for (const [name, namesakes] of Map.groupBy(agents, agent => agent.name)) {
    // A unique name gets no entry, and the tree then uses the agent's own name.
    if (namesakes.length === 1) continue;
    const byNickname = Map.groupBy(namesakes, agent => agent.nickname);
    const unnamed: string[] = [];
    for (const {id, nickname} of namesakes) {
      // A nickname helps only if no namesake shares it and the name does not already contain it.
      // Three agents called "Reviewer" with the nicknames Ada, Bo and Bo become "Reviewer · Ada",
      // "Reviewer 1" and "Reviewer 2".
      if (nickname && byNickname.get(nickname)?.length === 1 && !name.includes(nickname))
        names.set(id, `${name} · ${nickname}`);
      else unnamed.push(id);
    }
    // A single agent left over keeps the plain name, because its namesakes all carry a nickname by
    // now.
    if (unnamed.length > 1)
      for (const [index, id] of unnamed.entries()) names.set(id, `${name} ${index + 1}`);
  }
  return names;
}

/** An agent whose parent is missing, or that is its own ancestor, becomes a root. */
export function buildSubagentTree(agents: readonly SubagentRecord[], steps?: AgentSteps): SubagentNode[] {
  // Duplicates must go first: a repeated id would otherwise appear as two nodes with the same
  // children.
  const byId = indexById(agents);
  const distinct = [...byId.values()];
  const names = subagentDisplayNames(distinct);
  const parentOf = (agent: SubagentRecord) => byId.get(agent.parentId ?? "");

  // Walks up until there is no parent or one repeats, so it also ends for an agent that merely
  // hangs below a cycle. If a and b are each other's parent and c is under a, then a and b are on
  // the cycle but c is not.
  const isOnCycle = (agent: SubagentRecord) => {
    const ancestors = new Set<SubagentRecord>();
    for (let next = parentOf(agent); next && !ancestors.has(next); next = parentOf(next)) ancestors.add(next);
    return ancestors.has(agent);
  };

  // Each member of a cycle becomes a root, while agents below it keep their parent. Without this,
  // no root would lead to them and they would vanish from the tree. The keys are the record
  // objects themselves, so lookups must use the same instances.
  const byParent = Map.groupBy(distinct, agent => (isOnCycle(agent) ? undefined : parentOf(agent)));
  // Siblings keep the order of the input. The recursion ends because the groups no longer contain
  // a cycle.
  const childrenOf = (parent: SubagentRecord | undefined, level: number): SubagentNode[] =>
    (byParent.get(parent) ?? []).map(agent => ({
      agent,
      name: names.get(agent.id) ?? agent.name,
      steps: steps?.get(agent.id) ?? [],
      level,
      children: childrenOf(agent, level + 1),
    }));
  return childrenOf(undefined, 1);
}

export function subagentStats(agents: readonly SubagentRecord[]): SubagentStats {
  const count = (wanted: SubagentStatus) => agents.filter(({status}) => status === wanted).length;
  return {
    total: agents.length,
    working: agents.filter(({status}) => isWorking(status)).length,
    attention: count("awaiting-approval"),
    done: count("complete"),
    failed: count("error"),
    stopped: count("cancelled"),
  };
}

/** "2 subagents working", or undefined when none is. */
export function subagentsWorkingText(agents: readonly SubagentRecord[]): string | undefined {
  // Includes agents that are starting, waiting or awaiting approval, not just those with the
  // status "running".
  const {working} = subagentStats(agents);
  return working > 0 ? `${countText(working, "subagent")} working` : undefined;
}

export function runWorkingLabel(message: AgentSource): string {
  // Goes through extraction so that duplicates are dropped and agents derived from spawn calls are
  // counted as well.
  const {working} = subagentStats(extractSubagents(message).agents);
  return working > 0 ? `Working… · ${countText(working, "subagent")}` : "Working…";
}
