import {isNonArrayObject} from "#shared/service/fields.ts";
import {tryParseJson} from "#shared/text/json.ts";

export type JsonRow = Readonly<Record<string, unknown>>;

export const isRow: (value: unknown) => value is JsonRow = isNonArrayObject;

/** Parses one JSONL line; returns undefined unless it is a complete object. */
export function parseRow(line: string): JsonRow | undefined {
  const row = tryParseJson(line);
  return isRow(row) ? row : undefined;
}

/** JSON of this size is safe to parse whatever its structure. */
const SAFE_BYTES = 1_048_576;
const MAX_VALUES = 1_000_000;
const MAX_LEVELS = 1_000;

/**
 * Whether JSON has too many or too deeply nested values to parse safely: 8 MB of brackets need half a gigabyte. Real
 * transcripts stay far below the limits.
 */
export function isTooComplex(json: Uint8Array): boolean {
  if (json.length <= SAFE_BYTES) return false;
  let values = 0;
  let level = 0;
  let isText = false;
  for (let index = 0; index < json.length; index++) {
    const byte = json[index];
    if (byte === 0x5c) index++;
    else if (byte === 0x22) isText = !isText;
    else if (isText) continue;
    else if (byte === 0x2c) values++;
    else if (byte === 0x5b || byte === 0x7b) level++;
    else if (byte === 0x5d || byte === 0x7d) level--;
    if (values > MAX_VALUES || level > MAX_LEVELS) return true;
  }
  return false;
}

/**
 * Yields every object of a JSON document in document order. Iterative, because nesting depth is untrusted. Throws if
 * the document is too complex to parse.
 */
export function* objectsIn(json: string): Generator<object> {
  if (isTooComplex(Buffer.from(json))) throw new Error("The JSON document is too complex to parse.");
  const waiting: unknown[] = [JSON.parse(json)];
  while (waiting.length > 0) {
    const value = waiting.pop();
    if (typeof value !== "object" || value === null) continue;
    if (!Array.isArray(value)) yield value;
    for (const inner of Object.values(value).reverse()) if (typeof inner === "object") waiting.push(inner);
  }
}
