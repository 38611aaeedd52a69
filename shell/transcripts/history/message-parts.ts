import type {ProjectHistoryToolStep} from "#shared/bridge/transcripts.ts";
import {PROJECT_HISTORY_LIMITS} from "#shared/project-history.ts";
import {clean, oneLine} from "./history-text.ts";

const MODEL_CHARS = 120;
const TOOL_NAME_CHARS = 80;
const TOOL_SUMMARY_CHARS = 120;

export const modelName = (value: unknown): string => oneLine(value, MODEL_CHARS);

export const toolName = (value: unknown): string => oneLine(value, TOOL_NAME_CHARS);

/** Builds a tool step from the tool's name and a short summary of its input. */
export function toolStep(id: string, name: string, detail: unknown): ProjectHistoryToolStep {
  const summary = oneLine(detail, TOOL_SUMMARY_CHARS);
  const title = clean(summary ? `${name} ${summary}` : name, PROJECT_HISTORY_LIMITS.toolTitleChars);
  return {id, name, title};
}
