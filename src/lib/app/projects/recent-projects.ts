import {lenientList} from "#shared/service/lenient.ts";
import {type RoomSummary, roomSummarySchema, type SessionBundle} from "#shared/service/records.ts";
import {persist, stored} from "#src/lib/storage/preferences.ts";

export type {RoomSummary};

export const RECENT_PROJECTS_PREFERENCE = "recent-projects";
export const UNTITLED_PROJECT = "Untitled project";
export const PROJECT_NAME_MAX_LENGTH = 80;

/** The cached project list plus the projects opened since, newest first. */
export function readRecentProjects(): readonly RoomSummary[] {
  return lenientList(roomSummarySchema).parse(stored(RECENT_PROJECTS_PREFERENCE));
}

/** Appends the entries of the second list that the first lacks. */
export function mergeProjects(
  first: readonly RoomSummary[],
  others: readonly RoomSummary[],
): readonly RoomSummary[] {
  const ids = new Set(first.map(project => project.id));
  return [...first, ...others.filter(project => !ids.has(project.id))];
}

function lastActivity({createdAt = "", messages}: SessionBundle["room"]): string {
  const lastMessage = messages.at(-1)?.createdAt ?? "";
  return Date.parse(lastMessage) > Date.parse(createdAt) || !createdAt ? lastMessage : createdAt;
}

/** Moves an opened project to the front. */
export function recordRecentProject({room, member}: SessionBundle): void {
  const project: RoomSummary = {
    id: room.id,
    name: room.name,
    role: member.role || "editor",
    updatedAt: lastActivity(room),
  };
  persist(RECENT_PROJECTS_PREFERENCE, mergeProjects([project], readRecentProjects()));
}
