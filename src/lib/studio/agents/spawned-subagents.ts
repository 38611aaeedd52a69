/** Imported transcripts have no sub-agent records, so they are reconstructed from the calls that spawned them. */
import {isNonArrayObject, textOf} from "#shared/service/fields.ts";
import type {ToolCall} from "#shared/service/records.ts";
import {tryParseJson} from "#shared/text/json.ts";
import type {HarnessId} from "#src/lib/models/harness/harness-catalog.ts";
import {capitalize, cleanLine, clipText, firstLine, shortLine} from "#src/lib/text/text-limits.ts";
import {SUBAGENT_LIMITS, type SubagentRecord} from "./subagent-records.ts";

/**
 * Lower case only, because names are lowercased before the lookup.
 */
const SPAWN_TOOL_NAMES = new Set(["agent", "task", "spawn_agent", "spawnagent"]);

const afterLast = (text: string, separator: string) => text.split(separator).at(-1) ?? "";

/**
 * Only the last part of a qualified name counts: "functions.spawn_agent" is looked up as
 * "spawn_agent". MCP tools are turned away before the split at the double underscore, as
 * "mcp__tracker__task" would otherwise end up as "task" and pass.
 */
export function isSpawnToolName(name: string): boolean {
  const full = name.toLowerCase();
  const short = afterLast(full, ".");
  if (full.startsWith("mcp__") || short.startsWith("mcp__")) return false;
  return SPAWN_TOOL_NAMES.has(afterLast(short, "__"));
}

/** "code-reviewer" becomes "Code reviewer". Text with spaces is already readable and is left alone. */
export function humanizeAgentName(text: unknown): string {
  if (typeof text !== "string") return "";
  const name = cleanLine(text, Number.POSITIVE_INFINITY);
  if (name.includes(" ")) return name;
  // Takes the last non-empty path segment and splits it at case changes, underscores and hyphens.
  // Plain words are lowercased and others keep their case, so "agents/codeReviewer" gives "Code
  // reviewer" and "API-tester" gives "API tester".
  const words = (name.split("/").findLast(Boolean) ?? "")
    .replace(/([a-z0-9])([A-Z])/g, "$1 $2")
    .split(/[\s_-]+/)
    .filter(Boolean)
    .map(word => (/^[A-Z]?[a-z0-9]+$/.test(word) ? word.toLowerCase() : word));
  return capitalize(words.join(" "));
}

interface SpawnArguments {
  readonly name?: string;
  readonly task?: string;
  readonly kind?: string;
}

/**
 * Yields an empty object for text that is not JSON-like, which lets the caller use that text as
 * the name itself.
 */
function parseSpawnArguments(text: string): SpawnArguments {
  if (!text.startsWith("{")) return {};
  const parsed = tryParseJson(text);
  if (isNonArrayObject(parsed)) {
    // The order of the keys is their priority, and a blank value falls through to the next key.
    const first = (...keys: string[]) => keys.map(key => textOf(parsed, key)).find(value => value?.trim());
    return {
      name: first("task_name", "description", "name"),
      task: first("message", "prompt"),
      kind: first("agent_type", "subagent_type"),
    };
  }
  // Long titles are truncated, often in the middle of their JSON.
  const escaped = /"(?:task_name|description)"\s*:\s*"((?:[^"\\]|\\.)*)"/.exec(text)?.[1];
  // The pattern needs the closing quote, so a title cut inside the value gives no name, while
  // `{"description":"Fix tests","prompt":"Lo` still gives "Fix tests".
  if (escaped === undefined) return {};
  // Parsing the text as a JSON string decodes its escapes. If that fails, the raw text is used.
  const unescaped = tryParseJson(`"${escaped}"`);
  return {name: typeof unescaped === "string" ? unescaped : escaped};
}

export function subagentFromSpawnTool(call: ToolCall, harness?: HarnessId): SubagentRecord {
  // A title may open with either the qualified or the short tool name.
  const toolNames = [call.name, afterLast(call.name, ".")];
  const title = call.title.trim();
  // The trailing space in the match keeps a tool named "task" from cutting into a title such as
  // "tasks left".
  const prefix = toolNames.find(name => title.startsWith(`${name} `)) ?? "";
  const argumentText = title.slice(prefix.length).trim();
  const {name, task, kind} = parseSpawnArguments(argumentText);
  // Unparsed JSON and a bare tool name are no use as a display name; both end as "Subagent" below.
  const isReadable = !argumentText.startsWith("{") && !toolNames.includes(argumentText);
  const displayName = humanizeAgentName(name ?? (isReadable ? argumentText : ""));
  // The first line of the output wins, and stderr is used only when that is empty. For other
  // statuses this is false and no error is recorded.
  const error = call.status === "error" && (firstLine(call.output ?? "") || firstLine(call.stderr ?? ""));
  return {
    id: `tool:${call.id}`,
    parentId: null,
    name: shortLine(displayName, SUBAGENT_LIMITS.name) || "Subagent",
    // A finished spawn call says nothing about how the sub-agent itself ended.
    status: call.status === "running" || call.status === "error" ? call.status : "unknown",
    launchId: call.id,
    derived: true,
    harness,
    task: task && clipText(task.trim(), SUBAGENT_LIMITS.task),
    kind: kind && shortLine(kind, SUBAGENT_LIMITS.kind),
    error: error ? shortLine(error, SUBAGENT_LIMITS.error) : undefined,
  };
}
