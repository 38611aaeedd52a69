/*
 * Turns the Claude Code session files of one checkout into history threads. claudeCandidates pairs
 * listed sessions with their files, and readClaudeSession then streams one file, filters its rows
 * and collects messages in file order. Assistant rows with the same message id gather in one
 * mutable Reply that sits both in the message list and in a lookup map. Replies are converted to
 * their final form only after streaming ends, because a later row can still add to them.
 */
import {readdirSync} from "node:fs";
import {join} from "node:path";
import type {
  ProjectHistoryMessage,
  ProjectHistoryThread,
  ProjectHistoryToolStep,
} from "#shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {isSessionFolderOf} from "#shell/local-projects/tool-folders.ts";
import {isRow, type JsonRow, parseRow} from "../json-rows.ts";
import {streamLines, tryLstat} from "../session-file-reads.ts";
import {claudeSessions} from "./claude-session-listing.ts";
import {withoutWrappers} from "./claude-wrappers.ts";
import type {HistoryCandidate, HistoryReadContext} from "./history-context.ts";
import {blockText, clean, isoTime, oneLine, TITLE_CHARS, thread, toolIds} from "./history-text.ts";
import {modelName, toolName, toolStep} from "./message-parts.ts";

const {messageChars, messagesPerThread, toolsPerMessage} = PROJECT_HISTORY_LIMITS;

/** Lines that contain none of these are not parsed. */
const CLAUDE_KEEP = ['"type":"user"', '"type":"assistant"', '"type":"custom-title"'];

/**
 * Reply.length counts this once per text, so it exceeds the joined length by one separator, or two
 * characters.
 */
const TEXT_SEPARATOR = "\n\n";

/** Flags of rows that are not part of the conversation. */
const SKIP_FLAGS = ["isSidechain", "isMeta", "isCompactSummary", "isVisibleInTranscriptOnly"];

/** Lists the checkout's sessions, newest first. */
export function claudeCandidates({
  checkout,
  claudeConfigDir,
}: HistoryReadContext): readonly HistoryCandidate[] {
  const projects = join(claudeConfigDir, "projects");
  // Checked first because readdirSync throws when the folder doesn't exist.
  if (!tryLstat(projects)?.isDirectory()) return [];
  const {sessions} = claudeSessions(checkout, claudeConfigDir);
  const folders = readdirSync(projects, {withFileTypes: true})
    .filter(entry => entry.isDirectory() && isSessionFolderOf(checkout, entry.name))
    .map(({name}) => join(projects, name));
  // Keeps the order of the listing. When several folders match the checkout, the first that holds
  // a regular file for the id is used, and a session with no such file is dropped.
  return sessions.flatMap(({id, updatedAt}) => {
    const path = folders.map(folder => join(folder, `${id}.jsonl`)).find(file => tryLstat(file)?.isFile());
    return path === undefined
      ? []
      : [{tool: "claude-code" as const, id, path, mtimeMs: Date.parse(updatedAt)}];
  });
}

/** An assistant message, which Claude Code splits across several rows. */
interface Reply {
  readonly id: unknown;
  readonly createdAt: string;
  readonly model: string;
  readonly tools: ProjectHistoryToolStep[];
  texts: string[];
  length: number;
}

/** Reads the user and assistant messages of one session. */
export function readClaudeSession(
  {id, path, mtimeMs}: HistoryCandidate,
  {checkout, now, expired, realpath}: HistoryReadContext,
): ProjectHistoryThread {
  // Rows without a usable timestamp get the file's time, and the current time backs that up in
  // turn.
  const fallbackTime = isoTime(mtimeMs, new Date(now()).toISOString(), now());
  const nextToolId = toolIds();
  // Holds the Reply objects themselves, so text added through the map also reaches the message
  // listed here.
  const messages: (ProjectHistoryMessage | Reply)[] = [];
  const replies = new Map<unknown, Reply>();
  let customTitle = "";
  let firstPrompt = "";

  const add = (message: ProjectHistoryMessage | Reply) => {
    messages.push(message);
    // One extra message is kept to detect truncation.
    const dropped = messages.length > messagesPerThread + 1 ? messages.shift() : undefined;
    // A reply that leaves the list must leave the map as well. Otherwise later rows with its id
    // would extend a message that is no longer returned, and the map would keep growing.
    if (dropped && "texts" in dropped) replies.delete(dropped.id);
  };

  const onRow = (row: JsonRow) => {
    const {type, message} = row;
    // Handled before the checks below, so a title row needs neither a session id nor a folder. A
    // later title replaces an earlier one.
    if (type === "custom-title" && typeof row.customTitle === "string")
      customTitle = oneLine(row.customTitle, TITLE_CHARS);
    if ((type !== "user" && type !== "assistant") || SKIP_FLAGS.some(flag => row[flag] === true)) return;
    // The folder is compared after resolving it, so a symlink to the checkout counts as the
    // checkout, while one of its subfolders doesn't.
    if (row.sessionId !== id || realpath(row.cwd) !== checkout || !isRow(message)) return;
    const createdAt = isoTime(row.timestamp, fallbackTime, now());

    if (type === "user") {
      // Wrappers go before the text is shortened. Cutting first could remove a closing tag, and
      // the unclosed block would then swallow everything typed after it. The second trim handles
      // whitespace left at the new end.
      const content = clean(withoutWrappers(blockText(message.content)).trim(), messageChars).trim();
      if (content === "") return;
      // Keeps the first prompt even if its message is later dropped from the front of a long
      // thread.
      firstPrompt ||= oneLine(content, TITLE_CHARS);
      add({role: "user", content, createdAt});
      return;
    }

    const blocks = contentBlocks(message.content);
    const texts = blocks.flatMap(({type, text}) =>
      type === "text" && typeof text === "string" ? [text] : [],
    );
    const tools = blocks
      .filter(({type}) => type === "tool_use")
      .slice(0, toolsPerMessage)
      .map(block => claudeTool(block, nextToolId));
    // A row with only thinking creates no message, so a reply takes its time and model from its
    // first row with text or a tool call.
    if (texts.length === 0 && tools.length === 0) return;
    let reply = replies.get(message.id);
    if (reply === undefined) {
      reply = {id: message.id, createdAt, model: modelName(message.model), tools: [], texts: [], length: 0};
      // Rows without an id aren't indexed, so each becomes its own message instead of merging with
      // unrelated ones.
      if (typeof message.id === "string" && message.id) replies.set(message.id, reply);
      add(reply);
    }
    // The earlier cap applies to one row, this one to the whole message. With a limit of 5 and 3
    // steps held, a row with 4 adds 2. The count can't pass the limit, so the slice end doesn't go
    // negative.
    reply.tools.push(...tools.slice(0, toolsPerMessage - reply.tools.length));
    addTexts(reply, texts);
  };

  streamLines(
    path,
    line => {
      // A cheap text search avoids parsing most bulky lines. It can also match a nested value, so
      // onRow checks the parsed type again.
      const row = CLAUDE_KEEP.some(part => line.includes(part)) ? parseRow(line) : undefined;
      if (row) onRow(row);
    },
    {shouldStop: expired},
  );
  const title = customTitle || firstPrompt || "Claude Code session";
  return thread("claude-code", id, title, messages.map(finished), fallbackTime);
}

/**
 * Wraps plain string content as a text block so that both forms take the same path; content of any
 * other type yields no blocks.
 */
function contentBlocks(content: unknown): readonly JsonRow[] {
  if (typeof content === "string") return [{type: "text", text: content}];
  return Array.isArray(content) ? content.filter(isRow) : [];
}

/** Text is sanitised once complete, but a very long reply is truncated as it accumulates. */
function addTexts(reply: Reply, texts: readonly string[]): void {
  for (const text of texts) {
    reply.texts.push(text);
    reply.length += text.length + TEXT_SEPARATOR.length;
  }
  // The slack avoids joining and cleaning the text on each row. If messageChars were 1,000, pieces
  // would pile up to a counted 4,000 before being reduced to one text of at most 1,000.
  if (reply.length <= 4 * messageChars) return;
  reply.texts = [replyText(reply)];
  reply.length = messageChars;
}

const replyText = ({texts}: Reply) => clean(texts.join(TEXT_SEPARATOR), messageChars);

function finished(message: ProjectHistoryMessage | Reply): ProjectHistoryMessage {
  // Only a Reply has `texts`, so user messages pass through unchanged.
  if (!("texts" in message)) return message;
  const {createdAt, model, tools} = message;
  // Spreading an empty model adds nothing, so the field is absent instead of blank.
  return {role: "assistant", content: replyText(message), createdAt, ...(model && {model}), tools};
}

/** Converts a tool call to a step with a one-line summary. */
export function claudeTool(block: JsonRow, nextId: (candidate: unknown) => string): ProjectHistoryToolStep {
  const input = isRow(block.input) ? block.input : {};
  // The order sets the priority: a call with both a command and a description is summarised by its
  // command. Blank strings are passed over.
  const detail = [input.command, input.file_path, input.pattern, input.description].find(
    value => typeof value === "string" && value.trim() !== "",
  );
  return toolStep(nextId(block.id), toolName(block.name) || "tool", detail);
}
