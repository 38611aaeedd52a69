import {PROJECT_ID} from "#shared/bridge/windows.ts";
import type {Rectangle} from "#shell/electron-types.ts";
import {replacePrivateFileSync} from "#shell/files/private-files.ts";
import {LIMITS} from "../limits.ts";
import {acceptedBounds, isRecord, readSaved} from "./geometry.ts";

export interface WindowLayoutEntry {
  readonly projectId: string | null;
  readonly bounds: Rectangle | null;
  readonly fullScreen: boolean;
}

/** The windows that the next start opens, the lead first. */
export interface WindowLayoutRecord {
  readonly version: 1;
  readonly windows: readonly WindowLayoutEntry[];
}

export const isProjectId = (value: unknown): value is string =>
  typeof value === "string" && PROJECT_ID.test(value);

/** The entries that can be used, or nothing when the file gives none. */
export function readLayout(file: string): readonly WindowLayoutEntry[] | undefined {
  const layout = readSaved(file, LIMITS.layoutBytes);
  if (layout.version !== 1 || !Array.isArray(layout.windows)) return undefined;

  const entries: WindowLayoutEntry[] = [];
  const projects = new Set<string>();
  for (const item of layout.windows) {
    if (entries.length === LIMITS.windows) break;
    if (!isRecord(item)) continue;
    const projectId = item.projectId ?? null;
    if (projectId !== null) {
      if (!isProjectId(projectId) || projects.has(projectId)) continue;
      projects.add(projectId);
    }
    entries.push({
      projectId,
      bounds: acceptedBounds(item.bounds) ?? null,
      fullScreen: item.fullScreen === true,
    });
  }
  return entries.length > 0 ? entries : undefined;
}

/** The layout never stands in the way of moving, closing or quitting: a failed write leaves the old file. */
export function writeLayout(file: string, layout: WindowLayoutRecord): void {
  try {
    replacePrivateFileSync(file, JSON.stringify(layout));
  } catch {
    // The next start opens the windows of the last layout that could be written.
  }
}
