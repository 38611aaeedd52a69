import {decodeStrictUtf8} from "#shared/bytes/strict-text.ts";
import {isNonArrayObject, isWholeNumber, matches} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";

/** Whether `value` is an object with exactly these keys. */
export function exactKeys<Key extends string>(
  value: unknown,
  keys: readonly Key[],
): value is Readonly<Record<Key, unknown>> {
  return (
    isNonArrayObject(value) &&
    Object.keys(value).length === keys.length &&
    keys.every(key => Object.hasOwn(value, key))
  );
}

/** Decodes canonical base64. Node's decoder is lenient, so the bytes must encode back to the same text. */
export function strictBase64(text: unknown, maxLength: number): Buffer | undefined {
  if (typeof text !== "string" || text === "" || text.length > maxLength) return undefined;
  const bytes = Buffer.from(text, "base64");
  return bytes.toString("base64") === text ? bytes : undefined;
}

/** Returns undefined unless the bytes are JSON in UTF-8. */
export const parseJson = (bytes: Uint8Array): unknown => tryParseJson(decodeStrictUtf8(bytes) ?? "");

export const isSafeInteger = (value: unknown): value is number => Number.isSafeInteger(value);

/** Whether `value` is an integer from 1 to `max`. */
export const isCount = (value: unknown, max: number): value is number => isWholeNumber(value, 1, max);

/** Whether `value` is an array of 1 to `max` items. */
export const isList = (value: unknown, max: number): value is readonly unknown[] =>
  Array.isArray(value) && isCount(value.length, max);

export const isSha512Base64 = (value: unknown): value is string => matches(value, /^[A-Za-z0-9+/]{86}==$/);
