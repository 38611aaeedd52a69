/** Dispatched on `window` when the service rejects the current account's token. */
export const SESSION_EXPIRED_EVENT = "orbelle:session-expired";

export function announceSessionExpired(): void {
  window.dispatchEvent(new Event(SESSION_EXPIRED_EVENT));
}
