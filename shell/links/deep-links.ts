import {INVITATION_CODE} from "#shared/invitation-sharing.ts";

export const isDeepLink = (argument: string) => /^orbelle:/i.test(argument);

/** A deep link that only focuses the application. */
export const OPEN_LINK = "orbelle://open";

export type MagicLink =
  | {readonly requestId: string; readonly code: string; readonly token?: undefined}
  | {readonly requestId: string; readonly token: string; readonly code?: undefined};

/** A sign-in request id or secret: 32 bytes as base64url. */
export const MAGIC_LINK_VALUE = /^[A-Za-z0-9_-]{43}$/;

function parseLink(input: unknown, host: string, longest: number): URL | null {
  if (typeof input !== "string" || input.length > longest) return null;
  const url = URL.parse(input);
  return url?.protocol === "orbelle:" && url.host === host && !url.username && !url.password ? url : null;
}

/** Returns the code of an invitation link, or null for any other input. */
export function parseInvite(input: unknown): string | null {
  const url = parseLink(input, "join", 2048);
  if (!url) return null;
  let code: string | null;
  try {
    code = decodeURIComponent(url.pathname.replace(/^\//, ""));
  } catch {
    return null;
  }
  code ||= url.searchParams.get("code") ?? url.searchParams.get("invite");
  return code && INVITATION_CODE.test(code) ? code : null;
}

/** Parses a sign-in link; returns null for any other input. */
export function parseMagicLink(input: unknown): MagicLink | null {
  const url = parseLink(input, "auth", 1024);
  if (!url || url.pathname || url.href.includes("#")) return null;
  const values = [...url.searchParams];
  const {request: requestId, code, token} = Object.fromEntries(values);
  const credential = code ?? token;
  if (values.length !== 2 || !requestId || !credential) return null;
  if (!MAGIC_LINK_VALUE.test(requestId) || !MAGIC_LINK_VALUE.test(credential)) return null;
  return code === undefined ? {requestId, token: credential} : {requestId, code: credential};
}
