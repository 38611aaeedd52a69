/** The requests of a browser handoff: those of the user's side, then those of the agent's browser (the guest). */
import * as z from "zod/mini";
import {serviceId} from "./ids.ts";
import {nonEmptyString} from "./lenient.ts";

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

export const isWebAddress = (address: string): boolean =>
  address.length <= 2048 && /^https?:$/.test(URL.parse(address)?.protocol ?? "");

const integer = (min: number, max: number) => z.int().check(z.minimum(min), z.maximum(max));
const text = (maxLength: number) => z.string().check(z.maxLength(maxLength));
const webAddress = z.string().check(z.refine(isWebAddress));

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
  z.strictObject({type: z.literal("navigate"), url: webAddress}),
]);
export type HandoffInputEvent = Readonly<z.infer<typeof inputEventSchema>>;

/** Returns a copy, or undefined if the service would refuse the event. */
export const parseInputEvent = (event: HandoffInputEvent): HandoffInputEvent | undefined =>
  z.safeParse(inputEventSchema, event).data;

export const handoffInputBatchSchema = z.strictObject({
  events: z.readonly(z.array(inputEventSchema).check(z.minLength(1), z.maxLength(MAX_BATCH_EVENTS))),
});
export type HandoffInputBatch = z.infer<typeof handoffInputBatchSchema>;

export const handoffDoneRequestSchema = z.strictObject({
  /** The sites whose sign-in is saved. */
  domains: z.readonly(z.array(text(253).check(z.regex(/^[a-z0-9.-]+$/))).check(z.maxLength(16))),
});
export type HandoffDoneRequest = z.infer<typeof handoffDoneRequestSchema>;

export const handoffStartRequestSchema = z.strictObject({
  clientId: serviceId,
  mode: z.enum(["login", "handoff"]),
  url: z.nullable(webAddress),
  reason: text(BROWSER_HANDOFF_LIMITS.reasonChars),
});
export type HandoffStartRequest = z.infer<typeof handoffStartRequestSchema>;

const guestCredentials = {id: serviceId, secret: serviceId};
const sequence = z.int().check(z.nonnegative());

export const guestFrameUploadSchema = z.strictObject({
  ...guestCredentials,
  seq: sequence,
  width: integer(1, 4096),
  height: integer(1, 4096),
  url: text(2048),
  title: text(512),
  /** Base64. */
  jpeg: text(Math.ceil((BROWSER_HANDOFF_LIMITS.frameJpegBytes * 4) / 3) + 4),
});
export type GuestFrameUpload = z.infer<typeof guestFrameUploadSchema>;

export const guestInputWaitSchema = z.strictObject({
  ...guestCredentials,
  after: sequence,
  waitMs: integer(0, BROWSER_HANDOFF_LIMITS.guestWaitMs),
});
export type GuestInputWait = z.infer<typeof guestInputWaitSchema>;

export const guestOutcomeSchema = z.strictObject({
  ...guestCredentials,
  outcome: z.enum(["done", "cancelled", "failed"]),
});
export type GuestOutcome = z.infer<typeof guestOutcomeSchema>;

/** Not strict: browsers report further attributes, which are dropped. */
const cookieSchema = z.object({
  name: text(4096),
  value: text(8192),
  domain: text(253),
  path: text(1024),
  expires: z.number(),
  httpOnly: z.boolean(),
  secure: z.boolean(),
  sameSite: z.enum(["Strict", "Lax", "None"]),
});
export type HandoffCookie = z.infer<typeof cookieSchema>;

const cookies = z.array(cookieSchema).check(z.maxLength(4 * BROWSER_HANDOFF_LIMITS.cookiesPerSite));

export const handoffCookieSaveSchema = z.strictObject({handoffId: serviceId, secret: serviceId, cookies});
export type HandoffCookieSave = z.infer<typeof handoffCookieSaveSchema>;

export const bindingRefSchema = z.strictObject({binding: serviceId});
export type BindingRef = z.infer<typeof bindingRefSchema>;

export const bindingCookieSaveSchema = z.extend(bindingRefSchema, {cookies});
export type BindingCookieSave = z.infer<typeof bindingCookieSaveSchema>;
