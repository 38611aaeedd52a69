import {bridge} from "../lib/bridge.ts";
import {isAccessCode, isPartyInvitation, parseInvite} from "../lib/lobby/invitations/invitation-codes.ts";
import {sessionArea} from "../lib/storage/web-storage.ts";
import type {RootStore} from "./root-state.ts";

const STORAGE_KEY = "orbelle:pending-invite";
const JOIN_PATH = "/join";

/** A friend's link, a seat for a new member, or a way into a project. */
export type InvitationKind = "party" | "access" | "project";

export function invitationKind(code: string): InvitationKind | null {
  if (!code) return null;
  if (isPartyInvitation(code)) return "party";
  return isAccessCode(code) ? "access" : "project";
}

function invitationInAddress(): string {
  const {hash, search} = location;
  const code = new URLSearchParams(hash.slice(1)).get("invite") || new URLSearchParams(search).get("invite");
  return code ? parseInvite(code) : "";
}

/** Storage may be refused; the invitation then lasts as long as the page. */
function store(code: string): void {
  try {
    if (code) sessionArea()?.setItem(STORAGE_KEY, code);
    else sessionArea()?.removeItem(STORAGE_KEY);
  } catch {
    // The code stays in memory.
  }
}

/** The invitation that the page was opened with, else the one that was pending before a reload. */
export function initialInvitation(): string {
  const code = invitationInAddress();
  if (!code) return sessionArea()?.getItem(STORAGE_KEY) ?? "";
  store(code);
  return code;
}

/** Replaces the address by its path; the path of an invitation is not kept either. */
export function clearAddress(): void {
  const {pathname} = location;
  history.replaceState(null, "", pathname.startsWith(JOIN_PATH) ? "/" : pathname);
}

function removeFromAddress(): void {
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

/** The invitation that brought the user here, kept until it is used or dismissed. */
export function createPendingInvitation(root: RootStore) {
  const set = (invite: string) => {
    root.set({invite});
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
      removeFromAddress();
    },
  };
}

export type PendingInvitation = ReturnType<typeof createPendingInvitation>;
