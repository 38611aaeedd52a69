import type {TokenVerdict} from "#src/lib/service/session-check.ts";

/**
 * Whether to reconnect. "invalid": the account token is refused. "denied": the account may not see the project.
 * "unavailable": no usable response; retry later.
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

/** The banner text: a refusal verbatim, or a reconnect notice for transport failures. */
export function roomConnectionErrorText(message: string): string {
  const failure = message.trim().toLowerCase();
  return TRANSPORT_FAILURES.has(failure) || failure.startsWith("probe error") ? RECONNECTING : message;
}
