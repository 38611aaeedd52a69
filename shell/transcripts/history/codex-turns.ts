import type {ProjectHistoryMessage, ProjectHistoryToolStep} from "#shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {oneLine, TITLE_CHARS} from "./history-text.ts";

const {messagesPerThread, toolsPerMessage} = PROJECT_HISTORY_LIMITS;

/** Codex records one turn in up to two shapes: messages as events and as responses, tools as items and as calls. */
export type MessageSource = "primary" | "fallback";
export type ToolSource = "item" | "call";

export type RolloutEvent =
  | {
      readonly kind: "user" | "assistant";
      readonly source: MessageSource;
      readonly text: string;
      readonly at: string;
      readonly model: string;
    }
  | {
      readonly kind: "tool";
      readonly source: ToolSource;
      readonly tool: ProjectHistoryToolStep;
      readonly at: string;
    };

interface Message extends ProjectHistoryMessage {
  readonly tools?: ProjectHistoryToolStep[];
}

/** Builds messages from one combination of shapes. */
function createTurns(messageSource: MessageSource, toolSource: ToolSource) {
  const messages: Message[] = [];
  let pending: ProjectHistoryToolStep[] = [];
  let lastTime = "";
  let firstPrompt = "";

  const add = (message: Message) => {
    messages.push(message);
    // One extra message is kept to detect truncation.
    if (messages.length > messagesPerThread + 1) messages.shift();
  };
  const addReply = (content: string, createdAt: string, model: string) => {
    add({role: "assistant", content, createdAt, ...(model && {model}), tools: pending});
    pending = [];
  };

  return {
    messageSource,
    toolSource,
    add(event: RolloutEvent): void {
      lastTime = event.at;
      if (event.kind === "tool") {
        if (event.source === toolSource && pending.length < toolsPerMessage) pending.push(event.tool);
        return;
      }
      const {kind, source, text, at, model} = event;
      if (source !== messageSource) return;
      const previous = messages.at(-1);
      if (previous?.role === kind && previous.content === text) {
        // The same turn, logged twice.
        if (kind === "assistant") {
          previous.tools?.push(...pending.slice(0, toolsPerMessage - previous.tools.length));
          pending = [];
        }
      } else if (kind === "user") {
        firstPrompt ||= oneLine(text, TITLE_CHARS);
        add({role: "user", content: text, createdAt: at});
      } else addReply(text, at, model);
    },
    /** Tool steps after the last reply become a final message without text. */
    finish(model: string): {
      readonly messages: readonly ProjectHistoryMessage[];
      readonly firstPrompt: string;
    } {
      if (pending.length > 0) addReply("", lastTime, model);
      return {messages, firstPrompt};
    },
  };
}

/**
 * Assembles a session's events into messages. The shapes a session uses are unknown until they appear, and it may be
 * too long to buffer, so every combination is tracked until it is ruled out.
 */
export function createRolloutMessages() {
  let choices = [
    createTurns("primary", "item"),
    createTurns("primary", "call"),
    createTurns("fallback", "item"),
    createTurns("fallback", "call"),
  ];
  return {
    add(event: RolloutEvent): void {
      if (event.kind === "user" && event.source === "primary")
        choices = choices.filter(({messageSource}) => messageSource === "primary");
      if (event.kind === "tool" && event.source === "item")
        choices = choices.filter(({toolSource}) => toolSource === "item");
      for (const choice of choices) choice.add(event);
    },
    /** A shape that never appeared was not used, so the last remaining combination applies. */
    finish: (model: string) => choices.at(-1)?.finish(model) ?? {messages: [], firstPrompt: ""},
  };
}
