/*
 * Defines the input events that a browser handoff accepts and derives `HandoffInput` from the same
 * schema, so validation and type change together.
 */
import {z} from "zod";

/**
 * Matches whole key names only; ordinary characters have to arrive as `type` events.
 */
const KEY = /^(Enter|Tab|Backspace|Delete|Escape|Arrow(Up|Down|Left|Right)|Page(Up|Down)|Home|End|Space)$/;

/**
 * May lie outside the 1280 by 800 viewport; such a click hits no control.
 */
const pixel = z.int().min(0).max(4096);
export const inputEvent = z.discriminatedUnion("type", [
  z.strictObject({
    type: z.literal("click"),
    x: pixel,
    y: pixel,
    button: z.enum(["left", "right"]).optional(),
  }),
  z.strictObject({type: z.literal("type"), text: z.string().min(1).max(4096)}),
  z.strictObject({
    type: z.literal("key"),
    key: z.string().regex(KEY),
    modifiers: z
      .array(z.enum(["Shift", "Control", "Alt", "Meta"]))
      .max(4)
      .optional(),
  }),
  z.strictObject({type: z.literal("scroll"), dy: z.int().min(-4000).max(4000)}),
  z.strictObject({type: z.literal("navigate"), url: z.url({protocol: /^https?$/}).max(2048)}),
]);
export type HandoffInput = z.infer<typeof inputEvent>;
