/** Raised on the window when the service no longer takes the current account's token. */
export const SESSION_EXPIRED_EVENT = "orbelle:session-expired";

export function announceSessionExpired(): void {
  window.dispatchEvent(new Event(SESSION_EXPIRED_EVENT));
}
