import {sessionArea} from "../storage/web-storage.ts";

const STORAGE_KEY = "orbelle:pending-invite";

/** The invitation code that was pending in this tab before the page loaded, or "". */
export const storedInvitation = (): string => sessionArea()?.getItem(STORAGE_KEY) ?? "";

/** If storage is unavailable, the invitation only lasts until the page unloads. */
export function storeInvitation(code: string): void {
  try {
    if (code) sessionArea()?.setItem(STORAGE_KEY, code);
    else sessionArea()?.removeItem(STORAGE_KEY);
  } catch {
    // The code stays in memory.
  }
}
