import {rootStorage} from "./web-storage.ts";

const archivedProjectsKey = (accountId: string) => `orbelle:user:${accountId}:archived-projects`;

/** The projects that the account archived on this device, oldest first. Empty when storage is unreadable. */
export function readArchivedProjects(accountId: string): readonly string[] {
  try {
    const stored: unknown = JSON.parse(rootStorage()?.getItem(archivedProjectsKey(accountId)) ?? "[]");
    return Array.isArray(stored) ? stored.filter(id => typeof id === "string") : [];
  } catch {
    return [];
  }
}
