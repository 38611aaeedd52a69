import type {ProjectHistoryToolStep} from "../../shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "../../shared/project-history.ts";
import {clean, oneLine, toolIds} from "./history-text.ts";

const MODEL_CHARS = 120;
const TOOL_NAME_CHARS = 80;
const TOOL_SUMMARY_CHARS = 120;

export const modelName = (value: unknown): string => oneLine(value, MODEL_CHARS);

export const toolName = (value: unknown): string => oneLine(value, TOOL_NAME_CHARS);

/** Many times the steps that one thread keeps. */
const REMEMBERED_IDS = 500_000;

/** `toolIds` for a session that may have no end: ids given so long ago that their steps are gone are forgotten. */
export function sessionToolIds(): ReturnType<typeof toolIds> {
  let nextId = toolIds();
  let given = 0;
  return candidate => {
    if (given === REMEMBERED_IDS) {
      nextId = toolIds();
      given = 0;
    }
    given++;
    return nextId(candidate);
  };
}

/** A tool's step as it is shown: its name, and in a few words what it was called with. */
export function toolStep(id: string, name: string, detail: unknown): ProjectHistoryToolStep {
  const summary = oneLine(detail, TOOL_SUMMARY_CHARS);
  const title = clean(summary ? `${name} ${summary}` : name, PROJECT_HISTORY_LIMITS.toolTitleChars);
  return {id, name, title};
}
