/*
 * Defines the limits, input events and response shapes of a browser handoff as runtime schemas,
 * with the types inferred from them. Input is checked strictly, so one bad property fails the
 * whole event. Responses are read leniently: descriptive fields have fallbacks, while a handoff's
 * id and a frame's `seq` and `jpeg` are required.
 */
import * as z from "zod/mini";
import {
  booleanOrFalse,
  lenientList,
  nonEmptyString,
  numberOrZero,
  stringOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";
import {ApiError} from "#src/lib/api.ts";

/** The protocol's limits. Most of them bind only the service and the agent's side of the browser. */
export const BROWSER_HANDOFF_LIMITS = Object.freeze({
  sitesPerActor: 20,
  sealedBytesPerSite: 512 * 1024,
  mergedLoadBytes: 2 * 1024 * 1024,
  cookiesPerSite: 300,
  handoffMs: 600_000,
  unattendedMs: 90_000,
  saveWindowMs: 60_000,
  liveHandoffsGlobal: 32,
  queuedInputs: 64,
  typeChars: 4096,
  reasonChars: 200,
  frameJpegBytes: 400 * 1024,
  guestWaitMs: 15_000,
  ownerFrameWaitMs: 10_000,
  guestRequestBytes: 1536 * 1024,
  guestResponseBytes: 3 * 1024 * 1024,
  viewport: Object.freeze({width: 1280, height: 800}),
});

export const MAX_BATCH_EVENTS = 16;
/**
 * Applies in both directions, so `dy` ranges from -4000 to 4000.
 */
export const MAX_SCROLL_PX = 4000;

export const HANDOFF_KEYS = [
  "Enter",
  "Tab",
  "Backspace",
  "Delete",
  "Escape",
  "ArrowUp",
  "ArrowDown",
  "ArrowLeft",
  "ArrowRight",
  "PageUp",
  "PageDown",
  "Home",
  "End",
  "Space",
] as const;
export const HANDOFF_MODIFIERS = ["Shift", "Control", "Alt", "Meta"] as const;

/**
 * `URL.parse` gives null for text that is no absolute URL, which becomes "" and fails the pattern.
 * "javascript:alert(1)" does parse, but its protocol is refused.
 */
export const isWebAddress = (text: string): boolean =>
  text.length <= 2048 && /^https?:$/.test(URL.parse(text)?.protocol ?? "");

/**
 * Both bounds are inclusive, and fractions are refused, so pointer positions must be rounded
 * before they are sent.
 */
const integer = (min: number, max: number) => z.int().check(z.minimum(min), z.maximum(max));

/**
 * `type` selects the variant. Strict objects refuse unknown properties instead of stripping them,
 * so a new property has to be added here before any event may carry it.
 */
const inputEventSchema = z.union([
  z.strictObject({
    type: z.literal("click"),
    x: integer(0, 4096),
    y: integer(0, 4096),
    button: z.optional(z.enum(["left", "right"])),
  }),
  z.strictObject({
    type: z.literal("type"),
    text: nonEmptyString.check(z.maxLength(BROWSER_HANDOFF_LIMITS.typeChars)),
  }),
  z.strictObject({
    type: z.literal("key"),
    key: z.enum(HANDOFF_KEYS),
    modifiers: z.optional(z.array(z.enum(HANDOFF_MODIFIERS)).check(z.maxLength(4))),
  }),
  z.strictObject({type: z.literal("scroll"), dy: integer(-MAX_SCROLL_PX, MAX_SCROLL_PX)}),
  z.strictObject({type: z.literal("navigate"), url: z.string().check(z.refine(isWebAddress))}),
]);
export type HandoffInputEvent = Readonly<z.infer<typeof inputEventSchema>>;

/** Returns a copy, or undefined if the service would refuse the event. */
export const parseInputEvent = (event: HandoffInputEvent): HandoffInputEvent | undefined =>
  z.safeParse(inputEventSchema, event).data;

export interface HandoffInputBatch {
  /** At most `MAX_BATCH_EVENTS`. */
  readonly events: readonly HandoffInputEvent[];
}

export interface HandoffDoneRequest {
  /** The sites whose sign-in is saved. */
  readonly domains: readonly string[];
}

export const browserHandoffSchema = z.object({
  id: nonEmptyString,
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

/**
 * A frame without a usable size still parses, with 0 for the missing side, so code that divides by
 * the size must check for that.
 */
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
