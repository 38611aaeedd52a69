import {isLive, type Message} from "#shared/service/records.ts";

export interface RunPhase {
  readonly phase: "queued" | "working" | "finishing" | "complete" | "error" | "cancelled";
  readonly label: string;
  readonly live: boolean;
  /** Still queued, but the service has begun to prepare the run. */
  readonly starting?: boolean;
}

export const THINKING = "Thinking";

const STAGE_LABELS = new Map([
  ["run-starting", THINKING],
  ["checkout-preparing", THINKING],
  ["workspace-preparing", THINKING],
  ["agent-starting", THINKING],
  ["model-thinking", THINKING],
  ["workspace-reconnecting", "Reconnecting the workspace"],
]);

export const stageLabel = (stage: string | undefined): string | undefined => STAGE_LABELS.get(stage ?? "");

/** The phase of a reply that this service ran. Imported replies and other messages have none. */
export function runPhase(message: Message, activity?: string, starting?: string): RunPhase | undefined {
  if (message.role !== "assistant" || message.origin) return undefined;
  switch (message.status) {
    case "queued":
      return {phase: "queued", label: starting || "Queued…", live: true, starting: Boolean(starting)};
    case "streaming":
      return message.modelCompletedAt
        ? {phase: "finishing", label: "Finishing…", live: true}
        : {phase: "working", label: activity || "Working…", live: true};
    case "error":
      return {phase: "error", label: "Request incomplete", live: false};
    case "cancelled":
      return {phase: "cancelled", label: "Stopped", live: false};
    case "complete":
      return message.completedAt ? {phase: "complete", label: "Completed", live: false} : undefined;
    case "unknown":
      return undefined;
  }
}

interface SummarySources {
  /** The service's live activity label. */
  readonly phrase?: string;
  /** Set while sub-agents are working. */
  readonly subagents?: string;
  /** The label of the current tool call. */
  readonly step?: string;
  readonly stage?: string;
  /** The reply has visible text. */
  readonly text: boolean;
}

/** One line on what the agent is doing. None while sub-agents work: the status label names them. */
export function summaryPhrase({phrase, subagents, step, stage, text}: SummarySources): string | undefined {
  if (phrase) return phrase;
  if (subagents) return undefined;
  return step || stage || (text ? "Writing the reply" : THINKING);
}

/** How long a reply has run, or ran. Undefined when a timestamp is missing or invalid. */
export function messageElapsedMs(message: Message, now: number): number | undefined {
  const end = isLive(message) ? now : Date.parse(message.completedAt ?? "");
  const elapsed = end - Date.parse(message.createdAt);
  return Number.isNaN(elapsed) ? undefined : Math.max(0, elapsed);
}
