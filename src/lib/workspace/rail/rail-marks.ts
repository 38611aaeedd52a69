import type {WindowsState} from "#shared/bridge/windows.ts";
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

/** The run activity of one of the account's projects, as the party socket reports it. */
export interface ProjectActivity {
  readonly id: string;
  readonly activeRuns: number;
  readonly waitingQuestions: number;
  readonly lastRunEndedAt?: string;
  readonly lastRunOutcome?: string;
}

/** The end time of the last run that the user has seen. Null: there was no run yet. Undefined: not known. */
export type SeenRunEnd = string | null | undefined;

/** `ownProjects` is undefined while the party socket is disconnected. */
export function lastRunEndedAtFor(
  id: string,
  ownProjects: readonly ProjectActivity[] | undefined,
): SeenRunEnd {
  return ownProjects && (ownProjects.find(project => project.id === id)?.lastRunEndedAt || null);
}

export const isAttentionMark = (mark: RailMark | null | undefined): boolean =>
  mark === "needs-you" || mark === "failed";

function runResultMark(outcome: string | undefined): RailMark | null {
  if (outcome === "succeeded" || outcome === "complete") return "finished";
  return outcome === "failed" || outcome === "error" ? "failed" : null;
}

function activityMark(activity: ProjectActivity, seen: SeenRunEnd): RailMark | null {
  if (activity.waitingQuestions > 0) return "needs-you";
  const hasUnseenRun = activity.lastRunEndedAt && seen !== undefined && activity.lastRunEndedAt !== seen;
  const result = hasUnseenRun ? runResultMark(activity.lastRunOutcome) : null;
  return result !== "failed" && activity.activeRuns > 0 ? "working" : result;
}

/** The open project has no mark, and one that another window shows has only those that need the user. */
export function computeRailMark(
  activity: ProjectActivity | undefined,
  seen: SeenRunEnd,
  {current, shownElsewhere}: {readonly current: boolean; readonly shownElsewhere: boolean},
): RailMark | null {
  if (!activity || current) return null;
  const mark = activityMark(activity, seen);
  return shownElsewhere && !isAttentionMark(mark) ? null : mark;
}

/** The mark of every item, by project id. */
export function computeRailMarks(
  items: readonly {readonly id: string; readonly seenRunEndedAt?: SeenRunEnd}[],
  ownProjects: readonly ProjectActivity[] | undefined,
  currentId: string | null,
  {claims}: WindowsState,
): ReadonlyMap<string, RailMark | null> {
  return new Map(
    items.map(({id, seenRunEndedAt}) => {
      const activity = ownProjects?.find(project => project.id === id);
      const shownElsewhere = claims.some(claim => claim.projectId === id && claim.visible);
      return [id, computeRailMark(activity, seenRunEndedAt, {current: id === currentId, shownElsewhere})];
    }),
  );
}
