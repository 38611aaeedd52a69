import {accountKey} from "./preferences.ts";
import {readLocalJson, rootStorage} from "./web-storage.ts";

const archivedProjectsKey = (accountId: string) => accountKey(accountId, "archived-projects");

/** Storage events reach only the other windows; this one notifies its own subscribers, keyed by account id. */
const localChanges = new EventTarget();

/** The projects that the account archived on this device, oldest first. Empty when storage is unreadable. */
export function readArchivedProjects(accountId: string): readonly string[] {
  const stored = readLocalJson(archivedProjectsKey(accountId));
  return Array.isArray(stored) ? stored.filter(id => typeof id === "string") : [];
}

/** Returns the new list. Throws if it cannot be stored. */
export function setProjectArchived(
  accountId: string,
  projectId: string,
  archived: boolean,
): readonly string[] {
  const storage = rootStorage();
  if (!storage) throw new Error("There is no storage.");
  const ids = readArchivedProjects(accountId).filter(id => id !== projectId);
  if (archived) ids.push(projectId);
  storage.setItem(archivedProjectsKey(accountId), JSON.stringify(ids));
  localChanges.dispatchEvent(new Event(accountId));
  return ids;
}

/** Calls the listener with the new list after a change in any window. Returns an unsubscribe function. */
export function subscribeArchivedProjects(
  accountId: string,
  listener: (ids: readonly string[]) => void,
): () => void {
  const notify = () => listener(readArchivedProjects(accountId));
  const onStorage = ({key}: StorageEvent) => {
    if (key === null || key === archivedProjectsKey(accountId)) notify();
  };
  const stop = new AbortController();
  localChanges.addEventListener(accountId, notify, {signal: stop.signal});
  window.addEventListener("storage", onStorage, {signal: stop.signal});
  return () => stop.abort();
}
