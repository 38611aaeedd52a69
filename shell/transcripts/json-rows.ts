export type JsonRow = Readonly<Record<string, unknown>>;

export const isRow = (value: unknown): value is JsonRow =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** The object on a line of a file that another program writes; none where there is no whole one. */
export function parseRow(line: string): JsonRow | undefined {
  try {
    const row: unknown = JSON.parse(line);
    return isRow(row) ? row : undefined;
  } catch {
    return undefined;
  }
}

/** A text of this length cannot hold more than fits in memory, whatever it unfolds to. */
const SAFE_BYTES = 1_048_576;
const MAX_VALUES = 1_000_000;
const MAX_LEVELS = 1_000;

/**
 * Whether a JSON text holds so many or so deep values that it must not be parsed: 8 MB of brackets take half a
 * gigabyte. Nothing that an agent writes comes near.
 */
export function isOvergrown(json: Uint8Array): boolean {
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
 * Every object of a JSON document, in the document's order. The call stack is not used for it: a document may be nested
 * without end. One that must not be parsed fails.
 */
export function* objectsIn(json: string): Generator<object> {
  if (isOvergrown(Buffer.from(json))) throw new Error("The document cannot be unfolded.");
  const waiting: unknown[] = [JSON.parse(json)];
  while (waiting.length > 0) {
    const value = waiting.pop();
    if (typeof value !== "object" || value === null) continue;
    if (!Array.isArray(value)) yield value;
    for (const inner of Object.values(value).reverse()) if (typeof inner === "object") waiting.push(inner);
  }
}
