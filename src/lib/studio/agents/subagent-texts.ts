/** The texts of an imported reply's sub-agent rows. */
import {modelDisplayName} from "#src/lib/models/model-names.ts";
import {capitalize, countText, firstLine} from "#src/lib/text/text-limits.ts";
import {isSettled, isWorking, type SubagentRecord, subagentStatusText} from "./subagent-records.ts";
import type {SubagentNode} from "./subagent-tree.ts";

/** What the agent is doing; empty when its status is unknown. */
export function subagentNowText({agent, steps, children}: SubagentNode): string {
  // A reported activity takes precedence over the generic texts for starting and running, but
  // comes second to the count of working children while waiting.
  const label = agent.lastActivity?.label;
  switch (agent.status) {
    case "starting":
      return label ?? "Starting…";
    case "running": {
      // Prefers the latest step still running, then the latest step of any status. With no step,
      // or an empty title, the text is "Working…".
      const step = steps.findLast(({tool}) => tool.status === "running") ?? steps.at(-1);
      return label ?? (firstLine(step?.tool.title ?? "") || "Working…");
    }
    case "waiting": {
      // Counts direct children only. A child that is itself waiting counts as working.
      const working = children.filter(child => isWorking(child.agent.status)).length;
      return working > 0 ? `Waiting on ${countText(working, "subagent")}` : (label ?? "Waiting");
    }
    case "error":
      return agent.error ? `Failed · ${firstLine(agent.error)}` : "Failed";
    case "unknown":
      return "";
    default:
      // Reached by the complete, cancelled and awaiting-approval statuses. The context argument
      // has no effect here, as "unknown" was handled above.
      return subagentStatusText(agent.status, "history");
  }
}

const TOKEN_UNITS = [
  ["k", 1e3],
  ["M", 1e6],
  ["B", 1e9],
] as const;

/** "340 tokens", "1.2k tokens", "12M tokens" */
export function tokenText(tokens: number): string {
  const count = Math.max(0, Math.floor(tokens));
  if (count < 1000) return countText(count, "token");
  // One decimal below ten, none above. Converting back to a number drops a trailing zero, so 2000
  // gives "2k" and not "2.0k".
  const inUnits = (size: number) => Number((count / size).toFixed(count / size < 10 ? 1 : 0));
  // The unit is chosen after rounding: 999,600 would round to "1000k", so it moves on and becomes
  // "1M". Counts too large for every unit stay in the last one.
  const [unit, size] = TOKEN_UNITS.find(([, candidate]) => inUnits(candidate) < 1000) ?? TOKEN_UNITS[2];
  return `${inUnits(size)}${unit} tokens`;
}

export interface SubagentMeta {
  readonly steps: string | undefined;
  readonly tokens: string | undefined;
  readonly elapsedMs: number | undefined;
}

/** NaN when unknown. */
function elapsedMsOf(
  {status, startedAt = "", endedAt = "", durationMs}: SubagentRecord,
  now: number,
): number {
  // A missing start is an empty string here, which parses to NaN and carries through the
  // subtraction.
  if (isWorking(status)) return now - Date.parse(startedAt);
  // A reported duration wins over the timestamps. Without one, an agent of unknown status has no
  // usable end.
  return durationMs ?? (isSettled(status) ? Date.parse(endedAt) - Date.parse(startedAt) : Number.NaN);
}

export function subagentMeta({agent, steps}: SubagentNode, now: number): SubagentMeta {
  // The reported count and the listed steps can differ, so the larger is used: 3 reported uses and
  // 5 steps give 5.
  const stepCount = Math.max(agent.toolUses ?? 0, steps.length);
  // May be NaN. The one-second comparison below is false for NaN too, so unknown and very short
  // times are both left out.
  const elapsedMs = elapsedMsOf(agent, now);
  return {
    steps: stepCount > 0 ? countText(stepCount, "step") : undefined,
    tokens: agent.tokens ? tokenText(agent.tokens) : undefined,
    elapsedMs: elapsedMs >= 1000 ? elapsedMs : undefined,
  };
}

export function savedStepsNote({agent, steps, children}: SubagentNode): string | undefined {
  // Launching a child was a step too, although the child is shown in its place.
  const shown = steps.length + children.filter(child => child.agent.launchId).length;
  const {toolUses: total = 0} = agent;
  // With 10 tool uses, 4 steps and 1 launched child, 5 are shown and the note appears. A missing
  // total counts as 0 and gives no note.
  if (shown === 0 || total <= shown) return undefined;
  return shown === 1
    ? `Only the first of ${total} steps was saved.`
    : `The first ${shown} of ${total} steps were saved.`;
}

/** The agent's kind, model and settings, without what its name already says. */
export function subagentDetailLine({agent, name}: SubagentNode): string {
  // The kind is compared with both names because the display name may carry a suffix, as in
  // "Reviewer 2". The nickname is skipped when disambiguation already put it there.
  const {kind, model, effort, background, nickname} = agent;
  return [
    kind !== name && kind !== agent.name && kind,
    modelDisplayName(model),
    effort && `${effort === "xhigh" ? "Extra high" : capitalize(effort)} effort`,
    background && "Background",
    nickname && !name.includes(nickname) && nickname,
  ]
    .filter(Boolean)
    .join(" · ");
}
