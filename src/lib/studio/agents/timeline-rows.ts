import type {ToolCall} from "#shared/service/records.ts";
import {isWorking, type SubagentRecord, subagentStatusText} from "./subagent-records.ts";
import {type AgentSteps, buildSubagentTree, type SubagentNode} from "./subagent-tree.ts";
import {isEmptyFileSearch, toolErrorStatus} from "./tool-descriptions.ts";

export interface TraceRow {
  /** For a sub-agent, a synthetic call. Its id is the row's id. */
  readonly tool: ToolCall;
  readonly agent?: SubagentRecord;
  /** The ids of the enclosing sub-agent rows, outermost first. */
  readonly ancestors: readonly string[];
  readonly depth: number;
  /** A sub-agent's steps plus its direct child agents. */
  readonly children: number;
}

/** In milliseconds; `start` counts from the earliest start of any row. */
export interface TraceSpan {
  readonly start?: number | undefined;
  readonly duration?: number | undefined;
}

export interface TraceTiming {
  readonly spans: ReadonlyMap<string, TraceSpan>;
  /** The latest end of any row. */
  readonly latest: number;
  /** The axis length while the run works. It grows in steps, so that the bars rarely rescale. */
  readonly range: number;
  /** Some row has a start. */
  readonly timed: boolean;
}

const HOUR_MS = 3_600_000;
const TRACE_RANGE_STEPS = [
  5, 10, 15, 20, 30, 45, 60, 90, 120, 180, 300, 450, 600, 900, 1200, 1800, 2700, 3600, 5400, 7200,
].map(seconds => seconds * 1000);

function parseTime(text: string | undefined): number | undefined {
  const ms = Date.parse(text ?? "");
  return Number.isNaN(ms) ? undefined : ms;
}

function agentCall({agent, name}: SubagentNode): ToolCall {
  const working = isWorking(agent.status);
  const start = parseTime(agent.startedAt);
  return {
    id: `agent:${agent.id}`,
    name: "subagent",
    title: name,
    status: working ? "running" : agent.status === "error" ? "error" : "complete",
    startedAt: agent.startedAt,
    completedAt:
      !working && start !== undefined && agent.durationMs !== undefined
        ? new Date(start + agent.durationMs).toISOString()
        : agent.endedAt,
  };
}

const callRow = (tool: ToolCall, ancestors: readonly string[]): TraceRow => ({
  tool,
  ancestors,
  depth: ancestors.length,
  children: 0,
});

function agentRows(node: SubagentNode, ancestors: readonly string[]): TraceRow[] {
  const call = agentCall(node);
  const inner = [...ancestors, call.id];
  return [
    {...callRow(call, ancestors), agent: node.agent, children: node.steps.length + node.children.length},
    ...node.steps.map(({tool}) => callRow({...tool, id: `${call.id}:tool:${tool.id}`}, inner)),
    ...node.children.flatMap(child => agentRows(child, inner)),
  ];
}

/** The reply's own calls, then each sub-agent with its steps and children, depth first. */
export function traceRows(
  tools: readonly ToolCall[],
  agents: readonly SubagentRecord[] = [],
  steps?: AgentSteps,
): TraceRow[] {
  return [
    ...tools.map(tool => callRow(tool, [])),
    ...buildSubagentTree(agents, steps).flatMap(root => agentRows(root, [])),
  ];
}

/** While `active`, running calls extend to `now`. */
export function traceTiming(calls: readonly ToolCall[], active: boolean, now: number): TraceTiming {
  const starts = calls.map(call => parseTime(call.startedAt));
  const origin = starts.reduce<number>((first, start) => Math.min(first, start ?? first), Infinity);
  const spans = new Map<string, TraceSpan>();
  let latest = 0;
  for (const [index, call] of calls.entries()) {
    const start = starts[index];
    if (start === undefined) continue;
    const completed = parseTime(call.completedAt);
    let duration: number | undefined;
    if (completed !== undefined && completed >= start) duration = completed - start;
    else if (active && call.status === "running") duration = Math.max(0, now - start);
    spans.set(call.id, {start: start - origin, duration});
    latest = Math.max(latest, start - origin + (duration ?? 0));
  }
  const basis = Math.max(10_000, 1.2 * latest);
  const range = TRACE_RANGE_STEPS.find(step => step >= basis) ?? Math.ceil(basis / HOUR_MS) * HOUR_MS;
  return {spans, latest, range, timed: spans.size > 0};
}

/** The length of the axis. */
export const timelineFit = ({latest, range}: TraceTiming, active: boolean): number =>
  active ? range : Math.max(1.05 * latest, 100);

/** The id of the longest finished call, provided there is another to compare it with. */
export function slowestCall(rows: readonly TraceRow[], {spans}: TraceTiming): string | undefined {
  const finished = rows.flatMap(({tool, agent}) => {
    const duration = spans.get(tool.id)?.duration;
    return agent || tool.status === "running" || duration === undefined ? [] : [{id: tool.id, duration}];
  });
  if (finished.length < 2) return undefined;
  return finished.reduce((slowest, call) => (call.duration > slowest.duration ? call : slowest)).id;
}

export interface RowStatus {
  readonly text: string;
  readonly state: "running" | "failed" | "neutral" | "complete";
}

const NOT_REPORTED: RowStatus = {text: "Outcome not reported", state: "neutral"};

export function rowStatus({tool, agent}: TraceRow, active: boolean): RowStatus {
  const isRunning = tool.status === "running";
  if (isRunning && !active) return NOT_REPORTED;
  if (agent) {
    const text = subagentStatusText(agent.status, active ? "live" : "history");
    if (isRunning) return {text, state: "running"};
    if (agent.status === "error") return {text, state: "failed"};
    return {text, state: agent.status === "complete" ? "complete" : "neutral"};
  }
  if (isRunning) return {text: "Running", state: "running"};
  if (tool.status === "error")
    return {text: toolErrorStatus(tool), state: isEmptyFileSearch(tool) ? "neutral" : "failed"};
  return tool.startedAt && !tool.completedAt ? NOT_REPORTED : {text: "Completed", state: "complete"};
}
