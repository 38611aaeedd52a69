/** Schema helpers for service data, where one malformed part must not cost the whole record. */
import * as z from "zod/mini";

/** An optional field. A malformed value (including `null`, unless `schema` allows it) reads as undefined. */
export const lenient = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.optional(z.catch(z.optional(schema), undefined));

/** A field that reads as `fallback` when it is missing or malformed. */
export const withFallback = <Schema extends z.ZodMiniType>(schema: Schema, fallback: z.output<Schema>) =>
  z.catch(schema, fallback);

/** An array without its malformed entries. Null is an empty one; anything else is invalid. */
export const filteredList = <Schema extends z.ZodMiniType>(entry: Schema) =>
  z.pipe(
    z.custom<readonly unknown[] | null>(value => value === null || Array.isArray(value)),
    z.transform((values): readonly z.output<Schema>[] => {
      const entries: z.output<Schema>[] = [];
      for (const value of values ?? []) {
        const result = z.safeParse(entry, value);
        if (result.success) entries.push(result.data);
      }
      return entries;
    }),
  );

/** Like `filteredList`, but a missing or malformed array reads as empty. */
export const lenientList = <Schema extends z.ZodMiniType>(entry: Schema) =>
  withFallback(filteredList(entry), []);

export const nonEmptyString = z.string().check(z.minLength(1));

/**
 * A record's id. A service that numbers its records may send a number, which reads as a string. A number too large
 * to be exact is invalid: it could identify another record.
 */
export const id = z.pipe(z.union([nonEmptyString, z.int()]), z.transform(String));

/** A value that is only compared for equality, joined into a key or sent back, so its type does not matter. */
export const opaqueValue = z.union([z.string(), z.number()]);

/** A number, or one that was serialized as a string, as databases do with large integers. 15 digits are exact. */
export const numeric = z.union([
  z.number(),
  z.pipe(z.string().check(z.regex(/^-?\d{1,15}(?:\.\d+)?$/)), z.transform(Number)),
]);

/** A date string, or epoch milliseconds, which read as an ISO string. 0 is an unset time, not 1970. */
export const timestamp = z.union([
  z.string(),
  z.pipe(
    z.number().check(
      z.positive(),
      z.refine(ms => !Number.isNaN(new Date(ms).getTime())),
    ),
    z.transform(ms => new Date(ms).toISOString()),
  ),
]);

/** Epoch milliseconds, or a date string, which reads as such. */
export const epochMs = z.pipe(z.union([numeric, z.pipe(z.string(), z.transform(Date.parse))]), z.number());

export const lenientId = lenient(id);
export const lenientTime = lenient(timestamp);
export const lenientString = lenient(z.string());
export const lenientNumber = lenient(numeric);
export const stringOrEmpty = withFallback(z.string(), "");
export const numberOrZero = withFallback(numeric, 0);
/** "" if the time is unknown. */
export const timeOrEmpty = withFallback(timestamp, "");
export const booleanOrFalse = withFallback(z.boolean(), false);
