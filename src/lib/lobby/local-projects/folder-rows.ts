/*
 * Turns discovered projects and uploads into rows for a folder list, and words their last use and
 * freshness. Rows from uploads have the same shape as discovered ones, so both fit in one list.
 * The current time is passed in by the caller.
 */
import type {DiscoveredCheckout, DiscoveredProject} from "#shared/bridge/local-projects.ts";
import type {FullImportSummary} from "#shared/bridge/project-copies.ts";
import type {TobbleFolderFreshness} from "#shared/bridge/tobble.ts";
import {formatShortDate} from "#src/lib/text/time.ts";
import {folderName} from "../local-import/folder-names.ts";

const MINUTE_MS = 60_000;
const HOUR_MS = 60 * MINUTE_MS;
const DAY_MS = 24 * HOUR_MS;

export interface FolderRow {
  readonly name: string;
  readonly checkout: DiscoveredCheckout;
}

/** One row per checkout path, most recently used first. A picked project replaces a scanned one with its id. */
export function folderRows(
  scanned: readonly DiscoveredProject[],
  picked: readonly DiscoveredProject[],
): FolderRow[] {
  // A picked project overwrites the scanned one but keeps its position in the map. That position
  // matters below, where the first project to list a path gives the row its name.
  const projects = new Map([...scanned, ...picked].map(project => [project.id, project]));
  const rows = new Map<string, FolderRow>();
  for (const {name, checkouts} of projects.values())
    for (const checkout of checkouts) if (!rows.has(checkout.path)) rows.set(checkout.path, {name, checkout});
  // Folders without a time of use count as 0 and come last; name and then path settle ties.
  return [...rows.values()].sort(
    (a, b) =>
      (b.checkout.lastUsedAt ?? 0) - (a.checkout.lastUsedAt ?? 0) ||
      a.name.localeCompare(b.name) ||
      a.checkout.path.localeCompare(b.checkout.path),
  );
}

/** The row of an upload whose folder discovery no longer lists. */
export function uploadRow({name, checkoutPath: path}: FullImportSummary): FolderRow {
  return {
    name: name || folderName(path),
    checkout: {
      id: "",
      path,
      branch: null,
      available: true,
      sources: [],
      lastUsedAt: null,
      remote: "other",
      tobbleProject: null,
    },
  };
}

export function lastUsedText(time: number | null, now: number): string {
  if (!time) return "";
  const age = now - time;
  // A time slightly in the future gives a negative age and also ends up here.
  if (age < MINUTE_MS) return "Last used just now";
  if (age < HOUR_MS) return `Last used ${Math.floor(age / MINUTE_MS)} min ago`;
  if (age < DAY_MS) return `Last used ${Math.floor(age / HOUR_MS)} h ago`;
  // Goes by elapsed time, not the calendar: 30 hours reads "yesterday", and 50 hours reads "2 days
  // ago".
  if (age < 2 * DAY_MS) return "Last used yesterday";
  if (age < 30 * DAY_MS) return `Last used ${Math.floor(age / DAY_MS)} days ago`;
  return `Last used ${formatShortDate(time, now)}`;
}

export function freshnessText(freshness: TobbleFolderFreshness | undefined): string {
  if (freshness?.reason === "auth") return "GitHub sign-in needed";
  if (freshness?.reason === "denied") return "GitHub refused access to this repository";
  // Reached only without an access problem, which takes precedence over the count. A count of 0
  // gives no text.
  return freshness?.behind ? `behind ${freshness.behind}` : "";
}
