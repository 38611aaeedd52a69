import type {TokenVerdict} from "#src/lib/account/session-check.ts";

/**
 * Whether a dropped connection may be made again. "invalid": the account's token is refused. "denied": this
 * account may not see the project. "unavailable": the service did not say; ask again later.
 */
export type AccessVerdict = TokenVerdict | "denied";

export type CheckAccess = (signal: AbortSignal) => Promise<AccessVerdict>;

interface RoomAccessRequests {
  readonly checkAccount: (signal: AbortSignal) => Promise<TokenVerdict>;
  readonly fetchRoom: (signal: AbortSignal) => Promise<Pick<Response, "status">>;
}

const REFUSALS = new Set([400, 401, 403, 404]);

export async function checkRoomAccess(
  {checkAccount, fetchRoom}: RoomAccessRequests,
  signal: AbortSignal,
): Promise<AccessVerdict> {
  try {
    const account = await checkAccount(signal);
    if (account !== "valid") return account;
    if (signal.aborted) return "unavailable";
    const {status} = await fetchRoom(signal);
    if (status >= 200 && status < 300) return "valid";
    return REFUSALS.has(status) ? "denied" : "unavailable";
  } catch {
    return "unavailable";
  }
}

const RECONNECTING = "Reconnecting to your room…";
const TRANSPORT_FAILURES = new Set([
  "",
  "websocket error",
  "xhr poll error",
  "xhr post error",
  "fetch read error",
  "fetch write error",
  "webtransport error",
  "timeout",
  "ping timeout",
  "transport error",
  "transport close",
  "server error",
  "parse error",
]);

/** A refusal in the service's own words, or that a lost connection is coming back. */
export function roomConnectionErrorText(message: string): string {
  const failure = message.trim().toLowerCase();
  return TRANSPORT_FAILURES.has(failure) || failure.startsWith("probe error") ? RECONNECTING : message;
}
