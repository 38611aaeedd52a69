import {isUtf8} from "node:buffer";
import type {Steps} from "../time-slicing.ts";
import {DEFAULT_LIMITS, MAX_MANIFEST_DEPTH, refuseDepth, refuseFields} from "./manifest-values.ts";
import {refuse} from "./transfer-errors.ts";

const QUOTE = 0x22;
const COMMA = 0x2c;
const COLON = 0x3a;
const BACKSLASH = 0x5c;
const LIST_START = 0x5b;
const LIST_END = 0x5d;
const RECORD_START = 0x7b;
const RECORD_END = 0x7d;

/**
 * Reads the manifest's JSON as the platform would, but in steps: a large one would hold up the event loop. Of members
 * that repeat a name the platform silently keeps the last; here they are refused, as is too deep nesting.
 */
export function* readManifestText(bytes: Buffer): Steps<unknown> {
  if (!isUtf8(bytes)) refuse("INVALID_MANIFEST", "Invalid UTF-8 is not supported.");
  const reader = createTokenReader(bytes);
  const builder = createValueBuilder();
  /** What ends each open container. Each takes another character, so that half the length is enough. */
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
  refuse("INVALID_MANIFEST", "The transfer manifest is not valid JSON.");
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
    /** The next character that is no whitespace; undefined at the end. */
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

/** A small list or record takes fifty times the memory of its text, and counts as some more values. */
const CONTAINER_WEIGHT = 5;
/** More than any manifest within the limits holds: references, objects, files, folders and index entries. */
const MAX_WEIGHT =
  2 * (CONTAINER_WEIGHT + 3) * DEFAULT_LIMITS.maxObjects +
  (CONTAINER_WEIGHT + 4) * DEFAULT_LIMITS.maxFiles +
  DEFAULT_LIMITS.maxDirectories +
  (CONTAINER_WEIGHT + 6) * 4 * DEFAULT_LIMITS.maxFiles +
  100;

/** The manifest itself has so many; no record in it has more. */
const MAX_MEMBERS = 11;

interface OpenContainer {
  readonly value: unknown[] | Record<string, unknown>;
  /** How many names a record has so far. */
  names: number;
}

/** Puts values together. After the first refusal it keeps nothing more; text that is no JSON comes before it. */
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
    // Plain assignment would take this name for the record's prototype.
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
  refuse("INVALID_MANIFEST", "Duplicate manifest keys are not accepted.");
}
