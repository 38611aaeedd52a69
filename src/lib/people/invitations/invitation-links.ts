import type {InvitationShareChannel} from "#shared/bridge/account.ts";
import {INVITATION_CODE, invitationShareUrl, joinLink} from "#shared/invitation-sharing.ts";
import {bridge} from "#src/lib/bridge.ts";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {errorText} from "#src/lib/service/api.ts";

const LOOPBACK_HOSTS = ["localhost", "127.0.0.1", "[::1]"];

export const isInvitationToken = (value: unknown): value is string =>
  typeof value === "string" && INVITATION_CODE.test(value);

/** Throws an error for the user if the code is malformed or the service is not secure. */
export function invitationLink(serviceUrl: string, code: string): string {
  if (!isInvitationToken(code))
    throw new Error("This invitation is unavailable. Reopen the project and try again.");
  const url = URL.parse(serviceUrl);
  const isSecure =
    url?.protocol === "https:" || (url?.protocol === "http:" && LOOPBACK_HOSTS.includes(url.hostname));
  if (!isSecure || url.username || url.password || /[?#]/.test(serviceUrl))
    throw new Error("The invitation server must use a secure connection.");
  return joinLink(url.origin, code);
}

/** `invitationLink` on the current service, for rendering. Exactly one of the two fields is non-empty. */
export function tryInvitationLink(code: string): {readonly link: string; readonly error: string} {
  try {
    return {link: invitationLink(serverUrl, code), error: ""};
  } catch (error) {
    return {link: "", error: errorText(error)};
  }
}

/** Opens a messenger or mail client with the invitation. On desktop the main process builds and opens the URL. */
export async function shareInvitation(channel: InvitationShareChannel, code: string): Promise<void> {
  const shell = bridge();
  if (shell) {
    if (!shell.shareInvitation)
      throw new Error("Update Lumora to share directly, or copy the invitation link.");
    return shell.shareInvitation(channel, code);
  }
  const url = invitationShareUrl(channel, invitationLink(serverUrl, code));
  if (channel === "email") location.assign(url);
  else window.open(url, "_blank", "noopener,noreferrer");
}
