import type {AccountIdentity} from "../client/responses.ts";
import {CredentialsUnavailableError} from "./broker-error.ts";

/** One sign-in session of one account on one service. */
export interface BrokerIdentity extends AccountIdentity {
  readonly serverOrigin: string;
}

/** Whether a URL is HTTPS or, where allowed, plain HTTP on a loopback address. */
export function isSecureUrl({protocol, hostname}: URL, allowLoopback: boolean): boolean {
  if (protocol === "https:") return true;
  return allowLoopback && protocol === "http:" && ["127.0.0.1", "[::1]"].includes(hostname);
}

/** Validates an identity and drops any other fields. */
export function identity(
  {actorId, sessionId, serverOrigin}: BrokerIdentity,
  allowLoopback = false,
): BrokerIdentity {
  const url = URL.parse(serverOrigin);
  if (!actorId || !sessionId || url?.origin !== serverOrigin || !isSecureUrl(url, allowLoopback))
    throw new CredentialsUnavailableError();
  return {actorId, sessionId, serverOrigin};
}

export const same = (a: BrokerIdentity, b: BrokerIdentity) =>
  a.actorId === b.actorId && a.sessionId === b.sessionId && a.serverOrigin === b.serverOrigin;
