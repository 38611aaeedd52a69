import {randomUUID} from "node:crypto";
import type {AgentTool, ProjectHistoryMessage, ProjectHistoryThread} from "#shared/bridge/transcripts.ts";
import {redactSecrets, stripControl} from "#shared/project-history.ts";
import {isRow} from "../json-rows.ts";

export const TITLE_CHARS = 80;
export const ID_CHARS = 128;

export const TOOL_NAMES: Readonly<Record<AgentTool, string>> = {codex: "Codex", "claude-code": "Claude Code"};

const MIN_TIME_MS = Date.parse("2020-01-01T00:00:00.000Z");
const FUTURE_SLACK_MS = 5 * 60_000;
const ISO_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/;

/** Content block types that are not message text. */
const NON_TEXT_BLOCKS: ReadonlySet<unknown> = new Set([
  "tool_result",
  "tool_use",
  "thinking",
  "redacted_thinking",
]);

/** Sanitises transcript text for upload. Truncation comes last, so that it cannot leave part of a secret behind. */
export function clean(value: unknown, max = Number.POSITIVE_INFINITY): string {
  return typeof value === "string" ? cut(redactSecrets(stripControl(value)), max) : "";
}

/** `clean`, folded to one line. */
export function oneLine(value: unknown, max: number): string {
  return cut(clean(value).replace(/\s+/g, " ").trim(), max);
}

/** Truncates to `max` code units without splitting a surrogate pair. */
function cut(text: string, max: number): string {
  if (text.length <= max) return text;
  const splitsSurrogatePair = (text.charCodeAt(max - 1) & 0xfc00) === 0xd800;
  return text.slice(0, splitsSurrogatePair ? max - 1 : max);
}

/** Formats a recorded time as ISO 8601, or returns the fallback if it is invalid or implausible. */
export function isoTime(value: unknown, fallback: string, nowMs: number): string {
  const time =
    typeof value === "number"
      ? value
      : typeof value === "string" && ISO_TIME.test(value)
        ? Date.parse(value)
        : Number.NaN;
  return time >= MIN_TIME_MS && time <= nowMs + FUTURE_SLACK_MS ? new Date(time).toISOString() : fallback;
}

/** Far more than the number of steps that a thread keeps. */
const MAX_TRACKED_IDS = 250_000;

/**
 * Assigns unique tool step ids within a thread: the recorded id, or a generated one if it is missing or taken. To bound
 * memory, ids of long-discarded steps are forgotten.
 */
export function toolIds(): (candidate: unknown) => string {
  let usedIds = new Set<string>();
  let previousIds = usedIds;
  return candidate => {
    const recorded = typeof candidate === "string" && candidate.trim() ? clean(candidate, ID_CHARS) : "";
    const isFree = recorded !== "" && !usedIds.has(recorded) && !previousIds.has(recorded);
    const id = isFree ? recorded : randomUUID();
    if (usedIds.size === MAX_TRACKED_IDS) {
      previousIds = usedIds;
      usedIds = new Set();
    }
    usedIds.add(id);
    return id;
  };
}

/** Extracts the text of message content: the string itself, or the text blocks that pass `accept`. */
export function blockText(content: unknown, accept: (text: string) => boolean = () => true): string {
  if (typeof content === "string") return accept(content) ? content : "";
  if (!Array.isArray(content)) return "";
  const texts: string[] = [];
  for (const {type, text} of content.filter(isRow)) {
    if (typeof text !== "string" || NON_TEXT_BLOCKS.has(type)) continue;
    if (accept(text)) texts.push(text);
  }
  return texts.join("\n");
}

export function thread(
  tool: AgentTool,
  sessionId: string,
  title: string,
  messages: readonly ProjectHistoryMessage[],
  fallbackTime: string,
): ProjectHistoryThread {
  const lastTime = messages.at(-1)?.createdAt ?? fallbackTime;
  return {
    tool,
    sessionId,
    title: clean(title, TITLE_CHARS).trim() || TOOL_NAMES[tool],
    createdAt: messages[0]?.createdAt ?? fallbackTime,
    updatedAt: lastTime > fallbackTime ? lastTime : fallbackTime,
    messages,
  };
}
