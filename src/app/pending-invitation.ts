import {bridge} from "../lib/bridge.ts";
import {isAccessCode, isPartyInvitation, parseInvite} from "../lib/people/invitations/invitation-codes.ts";
import {storedInvitation, storeInvitation} from "../lib/sign-in/tab-invitation.ts";
import type {RootStore} from "./root-state.ts";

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

/**
 * An invitation link pasted into the tab of an earlier one, which changes only the fragment. A fragment link in a
 * message does not count: its writer could close the reader's project.
 */
export const pastedInvitation = (): string =>
  location.pathname.startsWith(JOIN_PATH) ? invitationFromUrl() : "";

/** The invitation in the URL, or else the one that was pending before a reload. */
export function initialInvitation(): string {
  const code = invitationFromUrl();
  if (!code) return storedInvitation();
  storeInvitation(code);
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
    storeInvitation(invite);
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
