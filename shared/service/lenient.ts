/** Schema helpers for service data, where one malformed part must not cost the whole record. */
import * as z from "zod/mini";

/** An optional field. A malformed value (including `null`, unless `schema` allows it) reads as undefined. */
export const lenient = <Schema extends z.ZodMiniType>(schema: Schema) =>
  z.optional(z.catch(z.optional(schema), undefined));

/** A field that reads as `fallback` when it is missing or malformed. */
export const withFallback = <Schema extends z.ZodMiniType>(schema: Schema, fallback: z.output<Schema>) =>
  z.catch(schema, fallback);

/** An array without its malformed entries. Anything but an array is invalid. */
export const filteredList = <Schema extends z.ZodMiniType>(entry: Schema) =>
  z.pipe(
    z.custom<readonly unknown[]>(Array.isArray),
    z.transform((values): readonly z.output<Schema>[] => {
      const entries: z.output<Schema>[] = [];
      for (const value of values) {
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
export const lenientString = lenient(z.string());
export const lenientNumber = lenient(z.number());
export const stringOrEmpty = withFallback(z.string(), "");
export const numberOrZero = withFallback(z.number(), 0);
export const booleanOrFalse = withFallback(z.boolean(), false);
