import * as z from "zod/mini";
import {
  booleanOrFalse,
  id,
  lenientList,
  numberOrZero,
  stringOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";
import {ApiError} from "#src/lib/service/api.ts";

export const browserHandoffSchema = z.object({
  id,
  /** "live", "done", "cancelled", "unattended" or "expired". */
  status: stringOrEmpty,
  mode: withFallback(z.enum(["login", "handoff"]), "handoff"),
  host: stringOrEmpty,
  loginSite: stringOrEmpty,
  reason: stringOrEmpty,
  /** `idp` marks a sign-in provider. */
  proposedDomains: lenientList(z.object({domain: z.string(), idp: booleanOrFalse})),
});
export type BrowserHandoff = Readonly<z.infer<typeof browserHandoffSchema>>;

export const handoffFrameSchema = z.object({
  seq: z.number(),
  /** Base64. */
  jpeg: z.string(),
  width: numberOrZero,
  height: numberOrZero,
  url: stringOrEmpty,
  title: stringOrEmpty,
  host: stringOrEmpty,
});
export type HandoffFrame = Readonly<z.infer<typeof handoffFrameSchema>>;

/** The run is served by a service that cannot relay its browser. */
export const isRouteUnavailable = (error: unknown): boolean =>
  error instanceof ApiError && error.code === "run_route_unavailable";
