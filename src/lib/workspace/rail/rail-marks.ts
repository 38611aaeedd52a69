import {countText} from "#src/lib/text/text-limits.ts";

/** The status indicator of a project on the rail. */
export type RailMark = "needs-you" | "failed" | "working" | "finished";

export const RAIL_MARK_LABELS: Readonly<Record<RailMark, string>> = {
  "needs-you": "Needs you",
  failed: "Run failed",
  working: "Agent working",
  finished: "Finished while you were away",
};

export const RAIL_MARK_SHORT_LABELS: Readonly<Record<RailMark, string>> = {
  ...RAIL_MARK_LABELS,
  working: "Working",
  finished: "Finished",
};

/** Appends the number of other projects that need the user to a control's label. */
export function withAttentionCount(label: string, count: number): string {
  if (count <= 0) return label;
  return `${label}, ${countText(count, "project needs", "projects need")} you`;
}
