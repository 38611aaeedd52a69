/** Converts bytes to and from a string. */
export interface ByteCodec {
  write(bytes: Uint8Array): string;
  read(text: string): Uint8Array;
}

/**
 * Structured clone over JSON, for IPC between a page and the main process. This function is stringified and run
 * inside pages, so it must not reference anything outside itself.
 */
export function createSerializer(bytes: ByteCodec) {
  // Tags a value that JSON cannot hold: 5n becomes {$copied: "bigint", value: "5"}.
  const marked = (kind: string, value: unknown) => ({$copied: kind, value});

  function write(value: unknown): unknown {
    if (value === null || typeof value === "string" || typeof value === "boolean") return value;
    if (value === undefined) return marked("undefined", null);
    // JSON would turn NaN and the infinities into null, so they travel as strings.
    if (typeof value === "number") return Number.isFinite(value) ? value : marked("number", String(value));
    if (typeof value === "bigint") return marked("bigint", String(value));
    if (Array.isArray(value)) return value.map(write);
    if (value instanceof Uint8Array) return marked("bytes", bytes.write(value));
    if (value instanceof ArrayBuffer) return marked("buffer", bytes.write(new Uint8Array(value)));
    if (value instanceof Date) return marked("date", value.getTime());
    // Entries are written as an array of pairs, so keys and values are converted recursively too.
    if (value instanceof Map) return marked("map", write([...value]));
    if (value instanceof Set) return marked("set", write([...value]));
    // Only the message survives; the error's name, stack and other properties do not.
    if (value instanceof Error) return marked("error", value.message);
    // Rejects functions, symbols, regular expressions and typed arrays other than Uint8Array.
    // Class instances pass, reduced to their own enumerable properties.
    if (Object.prototype.toString.call(value) !== "[object Object]")
      throw new Error("An object could not be cloned.");
    const members = Object.fromEntries(Object.entries(value).map(([name, member]) => [name, write(member)]));
    // An object with its own `$copied` key is wrapped so that `read` does not take it for a tag:
    // {$copied: "date"} becomes {$copied: "object", value: {$copied: "date"}}.
    return "$copied" in members ? marked("object", members) : members;
  }

  const readMembers = (members: object) =>
    Object.fromEntries(Object.entries(members).map(([name, member]) => [name, read(member)]));

  function read(copied: ReturnType<typeof JSON.parse>): unknown {
    if (Array.isArray(copied)) return copied.map(read);
    if (copied === null || typeof copied !== "object") return copied;
    switch (copied.$copied) {
      case undefined:
        return readMembers(copied);
      case "undefined":
        return undefined;
      case "number":
        return Number(copied.value);
      case "bigint":
        return BigInt(copied.value);
      case "bytes":
        return bytes.read(copied.value);
      case "buffer":
        // Relies on the codec returning an array that spans its whole buffer.
        return bytes.read(copied.value).buffer;
      case "date":
        return new Date(copied.value);
      case "map":
        return new Map(copied.value.map(read));
      case "set":
        return new Set(copied.value.map(read));
      case "error":
        return new Error(copied.value);
      default:
        // Reads the members directly, without looking at their `$copied` key as a tag.
        return readMembers(copied.value);
    }
  }

  return {write, read};
}

export type Serializer = ReturnType<typeof createSerializer>;

export const serializer = createSerializer({
  // Offset and length limit the output to the view's own bytes, not the entire buffer behind it.
  write: bytes => Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength).toString("base64"),
  // Copying gives the array a buffer of exact size; a small Buffer may share a larger pool, which
  // `.buffer` would expose.
  read: text => new Uint8Array(Buffer.from(text, "base64")),
});
