import * as z from "zod/mini";
import {filteredList, id, nonEmptyString, stringOrEmpty, timeOrEmpty} from "#shared/service/lenient.ts";
import {api} from "../service/api.ts";

const deviceSessionSchema = z.object({
  id,
  /** A live credential: compare it and revoke it, but never display it. */
  token: nonEmptyString,
  userAgent: stringOrEmpty,
  createdAt: timeOrEmpty,
});
export type DeviceSession = z.infer<typeof deviceSessionSchema>;

export const loadDeviceSessions = (signal: AbortSignal): Promise<readonly DeviceSession[]> =>
  api("/auth/list-sessions", {signal, schema: filteredList(deviceSessionSchema)});

export const isMobileAgent = (userAgent: string): boolean => /iPhone|Android|Mobile/i.test(userAgent);

/** `isThisDesktop`: the session is the current one, and this window runs in the desktop app. */
export function sessionLabel(userAgent: string, isThisDesktop: boolean): string {
  if (isThisDesktop || /OrbelleDesktop|LumoraDesktop|Electron/i.test(userAgent)) return "Lumora desktop";
  if (userAgent.includes("Windows")) return "Windows browser";
  // An iPhone describes its system as "like Mac OS X".
  if (/Macintosh|(?<!like )Mac OS/.test(userAgent)) return "Mac browser";
  return isMobileAgent(userAgent) ? "Mobile browser" : "Browser session";
}
