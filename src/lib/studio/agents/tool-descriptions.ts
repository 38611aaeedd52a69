import type {ToolCall} from "#shared/service/records.ts";

export type ToolKind = "command" | "read" | "edit" | "search" | "web" | "test" | "tool";

export interface ToolDescription {
  readonly title: string;
  readonly detail: string;
  readonly kind: ToolKind;
}

const TOOL_REASON_TEXTS = {
  "no-files": "No files found. This file search returns exit code 1 when the workspace has no files.",
  timeout: "The command exceeded its time limit.",
  cancelled: "The command was stopped.",
  "permission-denied": "The command was blocked by a permission rule.",
} as const;

const SHELL_TOOLS = new Set(["bash", "shell", "exec_command", "terminal"]);
const LOCAL_TOOL_TITLE = /^(?:bash|shell|read|write|edit|grep|glob|web_search|webfetch)\b/i;
const TITLE_PREFIX = /^(?:bash|shell|exec_command|read|write|edit|grep|glob|web_search|webfetch)\s*:\s*/i;

/** The first match wins. */
const KNOWN_COMMANDS: readonly (readonly [RegExp, ToolDescription])[] = [
  [/\b(?:typecheck|tsc)\b/, {title: "Check types", detail: "TypeScript", kind: "test"}],
  [/\b(?:test|vitest|pytest|playwright)\b/, {title: "Run tests", detail: "Tests", kind: "test"}],
  [/\bgit (?:status|log|diff|show|branch)\b/, {title: "Inspect repository", detail: "Git", kind: "read"}],
  [/\b(?:rg|grep|find)\b/, {title: "Search files", detail: "Workspace", kind: "search"}],
];

/** A local coding tool's calls all share one name; the title identifies which tool it really was. */
function toolKindName({name, title}: ToolCall): string {
  return ((name === "local-tool" && LOCAL_TOOL_TITLE.exec(title)?.[0]) || name).toLowerCase();
}

function isShellTool(call: ToolCall): boolean {
  return SHELL_TOOLS.has(toolKindName(call)) || /^(?:bash|shell):/i.test(call.title);
}

/** The input is a command line, not arguments as indented JSON. */
export function isPlainCommand(call: ToolCall): boolean {
  return !!call.input && isShellTool(call) && !/^(?:\{\n {2}"|\[\n {2})/.test(call.input);
}

const toolSubject = ({title}: ToolCall) => title.replace(TITLE_PREFIX, "").trim();

const classifyCommand = (text: string) => KNOWN_COMMANDS.find(([pattern]) => pattern.test(text))?.[1];

export function describeTool(call: ToolCall): ToolDescription {
  const name = toolKindName(call);
  const subject = toolSubject(call);
  if (isShellTool(call))
    return (
      classifyCommand(subject) ?? {
        title: call.summary?.trim() || "Run command",
        detail: "Terminal",
        kind: "command",
      }
    );
  if (/read|view_file/.test(name))
    return {title: "Read file", detail: subject.replace(/^read\s+/i, ""), kind: "read"};
  if (/write|edit|patch/.test(name)) {
    const title = name.includes("write") ? "Write file" : "Edit files";
    return {title, detail: subject.replace(/^(?:write|edit)\s+/i, ""), kind: "edit"};
  }
  if (/search|grep|glob/.test(name) && !name.includes("web"))
    return {title: "Search files", detail: subject, kind: "search"};
  if (/web|browse|fetch/.test(name))
    return {title: name.includes("search") ? "Search the web" : "Browse page", detail: subject, kind: "web"};
  return {title: subject, detail: "", kind: "tool"};
}

/** A search in an empty workspace exits with 1, but has not failed. */
export function isEmptyFileSearch({name, status, exitCode, reason}: ToolCall): boolean {
  return name === "bash" && status === "error" && exitCode === 1 && reason === "no-files";
}

/** The status of a call that ended with an error. */
export function toolErrorStatus(call: ToolCall): string {
  if (isEmptyFileSearch(call)) return "No files";
  if (call.reason === "timeout") return "Timed out";
  if (call.reason === "cancelled" || call.signal) return "Stopped";
  if (call.reason === "permission-denied") return "Blocked";
  const exitCode = call.exitCode ?? /^Exit code (\d+)(?:\r?\n|$)/.exec(call.output ?? "")?.[1];
  return exitCode === undefined ? "Returned an error" : `Exit code ${exitCode}`;
}

/** Explains why a call ended as it did, if there is anything to explain. */
export function toolEndNote(call: ToolCall): string | undefined {
  const {reason, status, exitCode, signal, output, stderr} = call;
  if (reason) return reason !== "no-files" || isEmptyFileSearch(call) ? TOOL_REASON_TEXTS[reason] : undefined;
  const hasDetails = exitCode !== undefined || signal || output || stderr;
  return status === "error" && !hasDetails ? "This step returned an error without details." : undefined;
}
