import {bridge} from "../lib/bridge.ts";
import {isAccessCode, isPartyInvitation, parseInvite} from "../lib/people/invitations/invitation-codes.ts";
import {sessionArea} from "../lib/storage/web-storage.ts";
import type {RootStore} from "./root-state.ts";

const STORAGE_KEY = "orbelle:pending-invite";
const JOIN_PATH = "/join";

/** "party" adds a friend, "access" allows signing up, and "project" joins a project. */
export type InvitationKind = "party" | "access" | "project";

export function invitationKind(code: string): InvitationKind | null {
  if (!code) return null;
  if (isPartyInvitation(code)) return "party";
  return isAccessCode(code) ? "access" : "project";
}

function invitationFromUrl(): string {
  const {hash, search} = location;
  const code = new URLSearchParams(hash.slice(1)).get("invite") || new URLSearchParams(search).get("invite");
  return code ? parseInvite(code) : "";
}

/** If storage is unavailable, the invitation only lasts until the page unloads. */
function store(code: string): void {
  try {
    if (code) sessionArea()?.setItem(STORAGE_KEY, code);
    else sessionArea()?.removeItem(STORAGE_KEY);
  } catch {
    // The code stays in memory.
  }
}

/** The invitation in the URL, or else the one that was pending before a reload. */
export function initialInvitation(): string {
  const code = invitationFromUrl();
  if (!code) return sessionArea()?.getItem(STORAGE_KEY) ?? "";
  store(code);
  return code;
}

/** Drops the query and the fragment, and the "/join" path if present. */
export function resetUrl(): void {
  const {pathname} = location;
  history.replaceState(null, "", pathname.startsWith(JOIN_PATH) ? "/" : pathname);
}

function removeFromUrl(): void {
  const url = new URL(location.href);
  const fragment = new URLSearchParams(url.hash.slice(1));
  url.searchParams.delete("invite");
  if (fragment.has("invite")) {
    fragment.delete("invite");
    url.hash = fragment.toString();
  }
  if (url.pathname.startsWith(JOIN_PATH)) url.pathname = "/";
  history.replaceState(null, "", url);
}

/** Persists the pending invitation until it is used or dismissed. */
export function createPendingInvitation(root: RootStore) {
  const set = (text: string) => {
    const code = parseInvite(text);
    // A project invitation stays as typed: the Lobby edits it in a field.
    const invite = invitationKind(code) === "project" ? text : code;
    root.patch({invite});
    store(invite);
    if (!invite)
      void bridge()
        ?.clearPendingInvite?.()
        .catch(() => undefined);
  };
  return {
    set,
    dismiss(): void {
      set("");
      removeFromUrl();
    },
  };
}

export type PendingInvitation = ReturnType<typeof createPendingInvitation>;
