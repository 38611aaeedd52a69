/** Field schemas that the router's records share. */
import * as z from "zod/mini";
import {lenient, withFallback} from "#shared/service/lenient.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";

/**
 * Both bounds count as valid and fractions pass: `amount(99)` takes 0, 12.5 and 99, but not 100.
 */
export const amount = (max = Number.MAX_SAFE_INTEGER) => z.number().check(z.gte(0), z.lte(max));

export const probability = amount(1);

export const boundedText = (maxLength: number) => z.string().check(z.minLength(1), z.maxLength(maxLength));

/** Trimmed and cut to `maxLength`. A blank string or any other value reads as undefined. */
export const trimmedText = (maxLength: number) =>
  lenient(
    z.pipe(
      z.string(),
      z.transform(text => takeCodeUnits(text.trim(), maxLength) || undefined),
    ),
  );

/**
 * Unlike `trimmedText`, a blank or non-string value reads as "", so the field is never undefined.
 */
export const trimmedOrEmpty = (maxLength: number) =>
  withFallback(
    z.pipe(
      z.string(),
      z.transform(text => takeCodeUnits(text.trim(), maxLength)),
    ),
    "",
  );

/**
 * `Object.hasOwn` keeps inherited names such as "toString" from passing.
 */
export const keyOf = <Table extends object>(table: Table) =>
  z.custom<keyof Table>(code => typeof code === "string" && Object.hasOwn(table, code));

/**
 * Padding makes an id fail and is not trimmed away, so an accepted id keeps its exact spelling.
 */
export const isCleanId = (value: unknown): value is string =>
  typeof value === "string" && value.length >= 1 && value.length <= 240 && value === value.trim();
