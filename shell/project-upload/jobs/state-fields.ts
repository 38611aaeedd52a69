import * as z from "zod/mini";

export const countSchema = z.int().check(z.nonnegative());

/** A string of `min` to `max` UTF-16 code units. */
export const textSchema = (min: number, max: number) =>
  z.string().check(z.refine(text => text.length >= min && text.length <= max));

/** A non-empty string of at most `max` UTF-16 code units, without NUL. */
export const isName = (value: unknown, max: number): value is string =>
  typeof value === "string" && value.length > 0 && value.length <= max && !value.includes("\0");
