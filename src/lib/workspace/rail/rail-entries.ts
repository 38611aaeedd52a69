import {UNTITLED_PROJECT} from "#src/lib/app/projects/recent-projects.ts";
import {capitalize} from "#src/lib/text/text-limits.ts";
import {RAIL_MARK_LABELS, type RailMark} from "./rail-marks.ts";

const RAIL_ELSEWHERE_TEXT = "open in another window";

/** The view model of one rail item. */
export interface ProjectRailEntry {
  readonly id: string;
  readonly name: string;
  readonly mark: RailMark | null;
  readonly current: boolean;
  /** A switch to it is under way. */
  readonly loading: boolean;
  /** The candidate of a Ctrl+Tab cycle. */
  readonly highlighted: boolean;
  readonly shortcut?: string;
  /** Open in another window and not in this one. */
  readonly elsewhere: boolean;
}

const joinParts = (...parts: (string | false | null | undefined)[]) => parts.filter(Boolean).join(", ");

export function railItemLabel({name, mark, loading, shortcut, elsewhere}: ProjectRailEntry): string {
  const status = loading ? "Opening" : mark && RAIL_MARK_LABELS[mark];
  return joinParts(name || UNTITLED_PROJECT, status, shortcut, elsewhere && RAIL_ELSEWHERE_TEXT);
}

export interface RailTooltipContent {
  readonly title: string;
  readonly detail?: string;
  readonly shortcut?: string;
}

export function railItemTooltip({
  name,
  mark,
  loading,
  shortcut,
  elsewhere,
}: ProjectRailEntry): RailTooltipContent {
  const status = loading ? "Opening…" : mark && RAIL_MARK_LABELS[mark];
  const detail = joinParts(status, elsewhere && RAIL_ELSEWHERE_TEXT);
  return {
    title: name || UNTITLED_PROJECT,
    detail: capitalize(detail),
    shortcut,
  };
}
