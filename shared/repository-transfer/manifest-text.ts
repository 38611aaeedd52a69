import {isUtf8} from "node:buffer";
import type {Steps} from "../time-slicing.ts";
import {DEFAULT_LIMITS, MAX_MANIFEST_DEPTH, refuseDepth, refuseFields} from "./manifest-values.ts";
import {refuseTransfer} from "./transfer-errors.ts";

const QUOTE = 0x22;
const COMMA = 0x2c;
const COLON = 0x3a;
const BACKSLASH = 0x5c;
const LIST_START = 0x5b;
const LIST_END = 0x5d;
const RECORD_START = 0x7b;
const RECORD_END = 0x7d;

/**
 * Incremental JSON parser, because `JSON.parse` on a large manifest would block the event loop. Unlike `JSON.parse` it
 * rejects duplicate keys and excessive nesting.
 */
export function* readManifestText(bytes: Buffer): Steps<unknown> {
  if (!isUtf8(bytes)) refuseTransfer("INVALID_MANIFEST", "Invalid UTF-8 is not supported.");
  const reader = createTokenReader(bytes);
  const builder = createValueBuilder();
  /** Stack of expected closing brackets. Each needs a second character, so half the input length is enough. */
  const ends = Buffer.alloc(Math.ceil(bytes.length / 2) + 1);
  let depth = 0;
  const readName = () => {
    builder.name(reader.string());
    reader.take(COLON);
  };
  for (;;) {
    const start = reader.peek();
    if (start === LIST_START || start === RECORD_START) {
      if (depth === ends.length) refuseText();
      reader.take(start);
      builder.open(start === LIST_START ? [] : {});
      ends[depth] = start === LIST_START ? LIST_END : RECORD_END;
      if (reader.peek() !== ends[depth++]) {
        if (start === RECORD_START) readName();
        continue;
      }
    } else builder.add(reader.scalar());

    while (depth > 0 && reader.peek() === ends[depth - 1]) {
      reader.take(ends[--depth]);
      builder.close();
    }
    if (depth === 0) {
      if (reader.peek() !== undefined) refuseText();
      return builder.finish();
    }
    reader.take(COMMA);
    if (ends[depth - 1] === RECORD_END) readName();
    yield;
  }
}

function refuseText(): never {
  refuseTransfer("INVALID_MANIFEST", "The transfer manifest is not valid JSON.");
}

const LITERALS: ReadonlyMap<string, unknown> = new Map([
  ["true", true],
  ["false", false],
  ["null", null],
]);
const NUMBER = /^-?(?:0|[1-9][0-9]*)(?:\.[0-9]+)?(?:[eE][+-]?[0-9]+)?$/;
const SCALAR_CHARACTERS = Buffer.alloc(256);
for (const character of "+-.0123456789Eaeflnrstu") SCALAR_CHARACTERS[character.charCodeAt(0)] = 1;

function createTokenReader(bytes: Buffer) {
  let position = 0;
  const peek = (): number | undefined => {
    for (;;) {
      const byte = bytes[position];
      if (byte !== 0x20 && byte !== 0x0a && byte !== 0x0d && byte !== 0x09) return byte;
      position++;
    }
  };
  const take = (character: number | undefined) => {
    if (peek() !== character) refuseText();
    position++;
  };
  const string = (): string => {
    take(QUOTE);
    const start = position;
    let isEscaped = false;
    for (;;) {
      const byte = bytes[position++];
      if (byte === QUOTE) break;
      if (byte === undefined || byte < 0x20) refuseText();
      if (byte === BACKSLASH) {
        isEscaped = true;
        position++;
      }
    }
    if (!isEscaped) return bytes.toString("utf8", start, position - 1);
    try {
      return String(JSON.parse(bytes.toString("utf8", start - 1, position)));
    } catch {
      refuseText();
    }
  };
  return {
    /** Returns the next non-whitespace character, or undefined at the end. */
    peek,
    take,
    string,
    scalar(): unknown {
      if (peek() === QUOTE) return string();
      const start = position;
      while (SCALAR_CHARACTERS[bytes[position] ?? 0] === 1) position++;
      const text = bytes.toString("latin1", start, position);
      if (NUMBER.test(text)) return Number(text);
      return LITERALS.has(text) ? LITERALS.get(text) : refuseText();
    },
  };
}

/** A small array or object takes about fifty times the memory of its text, so it counts as several values. */
const CONTAINER_WEIGHT = 5;
/** Exceeds any manifest within the limits on refs, objects, files, directories and index entries. */
const MAX_WEIGHT =
  2 * (CONTAINER_WEIGHT + 3) * DEFAULT_LIMITS.maxObjects +
  (CONTAINER_WEIGHT + 4) * DEFAULT_LIMITS.maxFiles +
  DEFAULT_LIMITS.maxDirectories +
  (CONTAINER_WEIGHT + 6) * 4 * DEFAULT_LIMITS.maxFiles +
  100;

/** The top-level object has this many keys; no nested object has more. */
const MAX_MEMBERS = 11;

interface OpenContainer {
  readonly value: unknown[] | Record<string, unknown>;
  /** Number of keys seen so far in an object. */
  names: number;
}

/**
 * Builds the parsed value. After the first error it stops building and defers the error, since syntax errors take
 * precedence.
 */
function createValueBuilder() {
  const containers: OpenContainer[] = [];
  let root: unknown;
  let name = "";
  let weight = 0;
  let refusal: (() => never) | undefined;
  const add = (value: unknown, valueWeight = 1) => {
    weight += valueWeight;
    if (weight > MAX_WEIGHT) refusal ??= refuseFields;
    if (refusal !== undefined) return;
    const container = containers.at(-1)?.value;
    if (container === undefined) root = value;
    else if (Array.isArray(container)) container.push(value);
    // Plain assignment would set the object's prototype.
    else if (name === "__proto__") Object.defineProperty(container, name, {value, enumerable: true});
    else container[name] = value;
  };
  return {
    add,
    open(value: unknown[] | Record<string, unknown>) {
      if (containers.length === MAX_MANIFEST_DEPTH) refusal ??= refuseDepth;
      add(value, CONTAINER_WEIGHT);
      if (refusal === undefined) containers.push({value, names: 0});
    },
    close() {
      if (refusal === undefined) containers.pop();
    },
    name(text: string) {
      name = text;
      const container = containers.at(-1);
      if (refusal !== undefined || container === undefined) return;
      if (Object.hasOwn(container.value, text)) refusal = refuseRepeatedName;
      else if (++container.names > MAX_MEMBERS) refusal = refuseFields;
    },
    finish(): unknown {
      refusal?.();
      return root;
    },
  };
}

function refuseRepeatedName(): never {
  refuseTransfer("INVALID_MANIFEST", "Duplicate manifest keys are not accepted.");
}
