/*
 * Converts one Codex rollout file into a history thread. Lines are screened as raw text, parsed,
 * and passed to onEvent or onResponse, which label each text or tool step with the shape it came
 * from. Both shapes are forwarded, because the collector from createRolloutMessages decides which
 * to keep and merges repeats. The current model is shared state: a turn_context row sets it for
 * the messages that follow.
 */
import type {ProjectHistoryThread, ProjectHistoryToolStep} from "#shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {isRow, type JsonRow, parseRow} from "../json-rows.ts";
import {streamLines} from "../session-file-reads.ts";
import {createRolloutMessages, type MessageSource, type ToolSource} from "./codex-turns.ts";
import type {HistoryCandidate, HistoryReadContext} from "./history-context.ts";
import {blockText, clean, isoTime, thread, toolIds} from "./history-text.ts";
import {modelName, toolName, toolStep} from "./message-parts.ts";

const {messageChars} = PROJECT_HISTORY_LIMITS;

/** Reasoning, tool output and duplicated rows, which can be skipped without parsing. */
const CODEX_SKIP =
  /"payload":\{"type":"(?:(?:reasoning|agent_reasoning(?:_[a-z_]+)?|agent_message_delta|function_call_output|custom_tool_call_output|local_shell_call_output|token_count|exec_command_begin|exec_command_end|exec_command_output_delta|mcp_tool_call_begin|mcp_tool_call_end)"|message","role":"developer")/;
/**
 * Matches compact JSON only, and anywhere in the line, so the parsed type is checked again before
 * use.
 */
const CODEX_KEEP = /"type":"(?:event_msg|response_item|turn_context)"/;

const CALLS = new Set<unknown>(["function_call", "custom_tool_call", "local_shell_call"]);

/** Context that Codex injects into user messages. */
const INJECTED_USER_TEXT =
  /^\s*(?:# Files mentioned by the user|# AGENTS\.md instructions|<[A-Za-z_][\w.:-]*(?:\s[^>]*)?>)/;

/** Reads the user and assistant messages of one session, with their tool steps. */
export function readCodexRollout(
  {id, path, mtimeMs, startedAt}: HistoryCandidate,
  {now, expired, sessionIndex}: HistoryReadContext,
): ProjectHistoryThread {
  // Prefers the session's recorded start, then the file time, then the current time.
  const fallbackTime = isoTime(startedAt, isoTime(mtimeMs, new Date(now()).toISOString(), now()), now());
  const nextToolId = toolIds();
  const rollout = createRolloutMessages();
  let model = "";

  const addText = (kind: "user" | "assistant", source: MessageSource, content: unknown, at: string) => {
    // Only user text is filtered, block by block; a reply that begins with a tag is kept.
    const accept = kind === "user" ? isTyped : undefined;
    const text = clean(blockText(content, accept), messageChars).trim();
    // A message left empty isn't forwarded. This matters beyond saving space: a primary user
    // message makes the collector discard the fallback shape, so one holding only injected text
    // must not count.
    if (text) rollout.add({kind, source, text, at, model});
  };
  const addTool = (source: ToolSource, tool: ProjectHistoryToolStep | undefined, at: string) => {
    // Items that aren't tools are held back for the same reason, since the first forwarded item
    // step rules out function calls as the source.
    if (tool) rollout.add({kind: "tool", source, tool, at});
  };

  const onEvent = (payload: JsonRow, at: string) => {
    const {type, item} = payload;
    if (type === "user_message") addText("user", "primary", payload.message, at);
    if (type === "agent_message" && finalPhase(payload)) addText("assistant", "primary", payload.message, at);
    if (type !== "item_completed" || !isRow(item)) return;
    // Normalised because the same item may be spelled "UserMessage" or "user_message"; both become
    // "usermessage".
    const kind = normalizeKind(item.type);
    if (kind === "usermessage") addText("user", "primary", item.content, at);
    else if (kind !== "agentmessage") addTool("item", codexItemTool(item, nextToolId), at);
    else if (finalPhase(item)) addText("assistant", "primary", item.content, at);
  };
  const onResponse = (payload: JsonRow, at: string) => {
    const {type, role, content} = payload;
    if (CALLS.has(type)) addTool("call", codexCallTool(payload, nextToolId), at);
    if (type !== "message") return;
    if (role === "user") addText("user", "fallback", content, at);
    if (role === "assistant" && finalPhase(payload)) addText("assistant", "fallback", content, at);
  };

  const onLine = (line: string) => {
    // Both patterns run before parsing, so large tool outputs cost only a text match. Neither has
    // the g flag, so no match position carries over from one line to the next.
    if (CODEX_SKIP.test(line) || !CODEX_KEEP.test(line)) return;
    const {type, payload, timestamp} = parseRow(line) ?? {};
    if (!isRow(payload)) return;
    const at = isoTime(timestamp, fallbackTime, now());
    // Applies to later messages only; those already forwarded keep the model they were given.
    if (type === "turn_context" && typeof payload.model === "string") model = modelName(payload.model);
    if (type === "event_msg") onEvent(payload, at);
    if (type === "response_item") onResponse(payload, at);
  };
  // When time runs out, reading stops and the messages gathered so far still form the thread.
  streamLines(path, onLine, {shouldStop: expired});

  // Must follow the streaming, because it turns steps still waiting for a reply into a last
  // message, using the latest model.
  const {messages, firstPrompt} = rollout.finish(model);
  const title = sessionIndex.get(id) || firstPrompt || "Codex session";
  return thread("codex", id, title, messages, fallbackTime);
}

/**
 * The pattern is anchored at the start: a block opening with `<user_notes>` is rejected whole,
 * while a tag further into the text doesn't matter.
 */
const isTyped = (text: string) => !INJECTED_USER_TEXT.test(text);

/** Whether a message is the final one of its turn. */
const finalPhase = ({phase}: JsonRow) => phase === undefined || phase === null || phase === "final_answer";

/** Codex versions spell the same type differently. */
const normalizeKind = (type: unknown) =>
  typeof type === "string" ? type.replace(/[^A-Za-z]/g, "").toLowerCase() : "";

/** Converts a completed item to a tool step; returns undefined for other items. */
export function codexItemTool(
  item: JsonRow,
  nextId: (candidate: unknown) => string,
): ProjectHistoryToolStep | undefined {
  // Takes an id only when a case below matches, so other items use none up.
  const step = (kind: string, detail: unknown) => toolStep(nextId(item.id), kind, detail);
  switch (normalizeKind(item.type)) {
    case "commandexecution":
      // An argument list such as ["make", "test"] becomes "make test"; a plain string is used as
      // it is.
      return step("command", Array.isArray(item.command) ? texts(item.command).join(" ") : item.command);
    case "filechange": {
      const {changes, path} = item;
      // Paths "a.ts", "" and "b.ts" give "a.ts, b.ts". Without a list of changes, the item's own
      // path is used.
      return step(
        "file change",
        Array.isArray(changes) ? texts(changes.map(pathOf)).filter(Boolean).join(", ") : path,
      );
    }
    case "mcptoolcall":
      // Server "docs" and tool "find" give "docs.find"; if one is missing, the other stands
      // without a dot.
      return step("mcp tool", texts([item.server, item.tool]).filter(Boolean).join("."));
    case "websearch":
      return step("web search", item.query);
  }
}

/** Converts a model's tool call to a step. */
export function codexCallTool(
  payload: JsonRow,
  nextId: (candidate: unknown) => string,
): ProjectHistoryToolStep {
  const isShell = payload.type === "local_shell_call";
  const {action} = payload;
  const command = isRow(action) && Array.isArray(action.command) ? action.command.join(" ") : "";
  // Shell calls keep their command under `action`. Other calls use `arguments`, or `input` when
  // that is absent or null.
  const given = isShell ? command : (payload.arguments ?? payload.input);
  // Strings pass unchanged, since serialising them again would add quotes and escapes.
  const detail = given === undefined || typeof given === "string" ? given : JSON.stringify(given);
  const name = toolName(payload.name) || (isShell ? "shell" : "tool");
  return toolStep(nextId(payload.call_id ?? payload.id), name, detail);
}

/**
 * Drops values of other types instead of converting them, so an object can't appear as "[object
 * Object]".
 */
const texts = (values: readonly unknown[]) => values.filter(value => typeof value === "string");

const pathOf = (change: unknown) => (isRow(change) ? change.path : undefined);
