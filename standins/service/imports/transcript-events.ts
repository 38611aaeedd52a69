/*
 * Translates rows of two session file formats into one list of events: prompts, texts, tool calls,
 * results and model changes. Each tool has its own reader, and both pass messages through
 * `spoken`, which separates assistant text from prompts and removes injected context. Rows of no
 * interest give an empty list, so callers can flatten the outcome over a whole file.
 */
import {fieldOf, listOf, textOf} from "#shared/service/fields.ts";

/** What a row of either tool's session file contributes to a conversation. */
export type TranscriptEvent = {readonly at: string | undefined} & (
  | {readonly kind: "prompt" | "text"; readonly text: string}
  | {readonly kind: "call"; readonly id: string; readonly name: string; readonly input: unknown}
  | {readonly kind: "result"; readonly id: string; readonly output: string; readonly failed: boolean}
  | {readonly kind: "model"; readonly model: string}
);

const text = (value: unknown, name: string) => textOf(value, name) ?? "";

/** Content is a string or a list of blocks. */
function contentText(holder: unknown, name: string): string {
  // A list contributes just its blocks with text, separated by blank lines.
  return (
    textOf(holder, name) ??
    listOf(holder, name)
      .flatMap(block => textOf(block, "text") ?? [])
      .join("\n\n")
  );
}

/**
 * Both tools save context for the model in the user's messages: alone, or in front of the prompt. Their tags have
 * compound names, unlike the HTML that a prompt may begin with.
 */
const INJECTED_CONTEXT = /^(?:\s*<([a-z]+[_-][a-z_-]+)>.*?<\/\1>)+\s*|^\s*# AGENTS\.md.*/s;

function spoken(role: unknown, content: string, at: string | undefined): TranscriptEvent[] {
  if (role === "assistant" && content !== "") return [{kind: "text", text: content, at}];
  // "<user_instructions>…</user_instructions> Fix it" becomes "Fix it", whereas a leading "<div>"
  // stays. A message that is nothing but context becomes empty and gives no event, so it does not
  // start a turn.
  const prompt = role === "user" ? content.replace(INJECTED_CONTEXT, "") : "";
  return prompt === "" ? [] : [{kind: "prompt", text: prompt, at}];
}

export function claudeEvents(row: unknown): TranscriptEvent[] {
  if (fieldOf(row, "isMeta") === true) return [];
  const at = textOf(row, "timestamp");
  const message = fieldOf(row, "message");
  const model = textOf(message, "model");
  const events = spoken(fieldOf(row, "type"), contentText(message, "content"), at);
  if (model) events.unshift({kind: "model", model, at});
  // Results arrive in user rows. Such a row without text blocks gives no prompt, so the reply it
  // belongs to goes on.
  for (const block of listOf(message, "content")) {
    const type = fieldOf(block, "type");
    if (type === "tool_use")
      events.push({
        kind: "call",
        id: text(block, "id"),
        name: text(block, "name"),
        input: fieldOf(block, "input"),
        at,
      });
    if (type === "tool_result") {
      const failed = fieldOf(block, "is_error") === true;
      events.push({
        kind: "result",
        id: text(block, "tool_use_id"),
        output: contentText(block, "content"),
        failed,
        at,
      });
    }
  }
  return events;
}

/** Reads only response items: event messages repeat them. */
export function codexEvents(row: unknown): TranscriptEvent[] {
  const at = textOf(row, "timestamp");
  const item = fieldOf(row, "payload");
  if (fieldOf(row, "type") === "turn_context") return [{kind: "model", model: text(item, "model"), at}];
  if (fieldOf(row, "type") !== "response_item") return [];
  // Calls and their outputs share this id, by which they are paired later.
  const id = text(item, "call_id");
  switch (fieldOf(item, "type")) {
    case "message":
      return spoken(fieldOf(item, "role"), contentText(item, "content"), at);
    case "function_call":
    case "custom_tool_call":
      // Arguments are tried first and the free input second. Input that is not JSON stays a
      // string.
      return [
        {
          kind: "call",
          id,
          name: text(item, "name"),
          input: parsed(text(item, "arguments") || text(item, "input")),
          at,
        },
      ];
    case "function_call_output":
    case "custom_tool_call_output":
      // No failure is read from these rows, so a Codex result is never marked as failed.
      return [{kind: "result", id, output: contentText(item, "output"), failed: false, at}];
    default:
      return [];
  }
}

/**
 * '{"cmd":"ls"}' becomes an object, whose field can then serve as a title, while "ls -la" comes
 * back unchanged.
 */
function parsed(json: string): unknown {
  try {
    return JSON.parse(json);
  } catch {
    return json;
  }
}
