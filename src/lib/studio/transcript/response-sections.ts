import {isLive, type Message} from "#shared/service/records.ts";
import type {TranscriptEntry} from "./transcript-entries.ts";

const MAX_CONTENT_BREAKS = 1024;

export interface ResponseSection {
  /** The offset in the reply's content. */
  readonly start: number;
  readonly text: string;
}

function splitAt(text: string, breaks: readonly number[]): ResponseSection[] {
  const isValid =
    breaks.length <= MAX_CONTENT_BREAKS &&
    breaks.every(
      (at, index) => Number.isSafeInteger(at) && at > (breaks[index - 1] ?? 0) && at <= text.length,
    );
  const starts = [0, ...(isValid ? breaks.filter(at => at < text.length) : [])];
  return starts.map((start, index) => ({start, text: text.slice(start, starts[index + 1])}));
}

/** Splits a reply at its content breaks. Invalid breaks give one section. */
export const splitResponseSections = ({role, content, contentBreaks = []}: Message): ResponseSection[] =>
  splitAt(content, role === "assistant" ? contentBreaks : []);

/** The opening line of the code fence that `text` leaves open. */
export function openFenceLine(text: string): string | undefined {
  let open: {readonly line: string; readonly fence: string} | undefined;
  for (const [line, fence = "", rest = ""] of text.matchAll(/^ {0,3}(`{3,}|~{3,})(.*)$/gm)) {
    if (!open) open = {line, fence};
    else if (fence.startsWith(open.fence) && rest.trim() === "") open = undefined;
  }
  return open?.line;
}

/** The sections of one part of a reply. A code block that the split interrupted is reopened. */
export function sectionsForEntry(
  message: Message,
  entry?: Pick<TranscriptEntry, "start" | "end">,
): ResponseSection[] {
  if (!entry || message.role !== "assistant") return splitResponseSections(message);
  const {content, contentBreaks = []} = message;
  const {start, end} = entry;
  const breaks = contentBreaks.filter(at => at > start && at < end).map(at => at - start);
  const fence = openFenceLine(content.slice(0, start));
  return splitAt(content.slice(start, end), breaks).map((section, index) => ({
    start: section.start + start,
    text: fence && index === 0 ? `${fence}\n${section.text}` : section.text,
  }));
}

const MARKER = String.raw`^[ \t]*[📦📤🔍📊🫧❌][ \t]*`;
const STATUS_RESULT = new RegExp(
  String.raw`${MARKER}\[ACP\] acp_status result:[\s\S]*?(?:\[/acp-status\].*(?:\r?\n)?|$(?![\s\S]))`,
  "gmu",
);
const STATUS_LINE = new RegExp(String.raw`${MARKER}\[ACP\].*(?:\r?\n)?`, "gmu");
const PARTIAL_MARKER = new RegExp(String.raw`${MARKER}(?:\[(?:A(?:C(?:P\]?)?)?)?)?$`, "u");

/** Hides the harness's own status lines, including one that has only begun to stream in. */
export function stripAcpStatusLines(text: string, streaming: boolean): string {
  let shown = text.includes("[ACP]") ? text.replace(STATUS_RESULT, "").replace(STATUS_LINE, "") : text;
  const lastLine = shown.lastIndexOf("\n") + 1;
  if (streaming && PARTIAL_MARKER.test(shown.slice(lastLine))) shown = shown.slice(0, lastLine);
  return shown.length === text.length ? text : shown.replace(/\n{3,}/g, "\n\n");
}

/** The timestamp shown for a message. A reply has none until it has ended. */
export function messageTime(message: Message): string | undefined {
  const {role, createdAt, completedAt, origin} = message;
  if (role === "assistant" && isLive(message)) return undefined;
  const time = role === "assistant" ? (completedAt ?? (origin && createdAt)) : createdAt;
  return time && !Number.isNaN(Date.parse(time)) ? time : undefined;
}
