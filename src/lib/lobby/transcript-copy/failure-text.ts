import {HARNESS_TOOL_NAMES} from "#src/lib/models/model-names.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {FAILURE_MESSAGES, type TranscriptCopyResult, type TranscriptFailure} from "./transcript-result.ts";

export const SYNC_FAILED = "Conversation sync could not finish. Try again.";

const SHORT_ID_LENGTH = 8;

/** Only Codex sessions have a title before they are copied. */
export function failedSessionName({title, tool, sessionId = ""}: TranscriptFailure): string {
  return title ?? (tool ? `${HARNESS_TOOL_NAMES[tool]} session ${sessionId.slice(0, SHORT_ID_LENGTH)}` : "");
}

/** Summarises a run's failures and issues in one sentence. A session and its sub-agents count once. */
export function copyFailureText({failed, issues}: TranscriptCopyResult): string {
  const reasons = new Set(failed.map(({message}) => message));
  if (reasons.has(SYNC_FAILED)) return SYNC_FAILED;
  if (issues.length > 0) reasons.add(FAILURE_MESSAGES.UNREADABLE);
  const isCountKnown = issues.length === 0 && failed.every(({sessionId}) => sessionId !== undefined);
  const sessions = new Set(failed.map(({tool, sessionId}) => `${tool}/${sessionId}`));
  const subject = isCountKnown ? countText(sessions.size, "conversation") : "Some conversations";
  return `${subject} could not be copied (${[...reasons].join(", ")}).`;
}
