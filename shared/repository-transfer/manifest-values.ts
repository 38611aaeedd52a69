/*
 * Holds the shared rules for manifest data: size limits, field checks, counts, object ids and the
 * canonical text behind the snapshot digest. The digest path drops one top-level field, serialises
 * the rest in chunks with sorted keys and feeds them to SHA-256, pausing after each chunk. Most
 * validators return the accepted value with a narrower type and throw a transfer error otherwise,
 * while the predicates and the lowering of limits report failure through their result.
 */
import {createHash} from "node:crypto";
import type {GitObjectFormat} from "../bytes/digests.ts";
import {decodeStrictUtf8} from "../bytes/strict-text.ts";
import {isNonArrayObject, isWholeNumber} from "../service/fields.ts";
import {runToCompletion, type Steps} from "../time-slicing.ts";
import {type RepositoryTransferErrorCode, refuseTransfer} from "./transfer-errors.ts";

export type TransferLimits = Readonly<Record<keyof typeof DEFAULT_LIMITS, number>>;

const MIB = 1024 * 1024;

/** The format's own limits. Callers may lower them, never raise them. */
export const DEFAULT_LIMITS = Object.freeze({
  maxFiles: 100_000,
  maxDirectories: 100_000,
  /** Also limits the number of refs. */
  maxObjects: 250_000,
  maxFileBytes: 256 * MIB,
  maxTotalFileBytes: 1024 * MIB,
  maxObjectBytes: 256 * MIB,
  maxTotalObjectBytes: 2048 * MIB,
  maxManifestBytes: 64 * MIB,
  maxIndexBytes: 64 * MIB,
});

/** Applies overrides to the limits; returns undefined unless all are valid and between `minimum` and the default. */
export function lowerLimits(
  overrides: Readonly<Partial<TransferLimits>> = {},
  minimum: 0 | 1,
): TransferLimits | undefined {
  // A map lookup does not find inherited names such as "toString", so an override with that name
  // counts as unknown.
  const lowered = new Map<string, number>(Object.entries(DEFAULT_LIMITS));
  for (const [name, value] of Object.entries(overrides)) {
    const most = lowered.get(name);
    // An override explicitly set to undefined is refused too. Otherwise the spread below would
    // replace the default with undefined.
    if (most === undefined || !Number.isSafeInteger(value) || value < minimum || value > most)
      return undefined;
  }
  return {...DEFAULT_LIMITS, ...overrides};
}

export const MAX_MANIFEST_DEPTH = 64;

export function refuseDepth(): never {
  refuseTransfer("INVALID_MANIFEST", "Manifest nesting exceeds the supported depth.");
}

const CHUNK_LENGTH = 4096;

/** Yields a value's canonical JSON in chunks: keys sorted by code units, no whitespace. */
export function* canonical(value: unknown, depth = 0): Generator<string, void, undefined> {
  // For [1,[2]] the outer array is not flat, so the chunks are "[1,", then "[2]" from the
  // recursive call, then "]".
  const flat = flatText(value, depth);
  if (flat !== undefined) return yield flat;
  const [start, end] = Array.isArray(value) ? ["[", "]"] : ["{", "}"];
  let text = start;
  for (const [prefix, member] of membersOf(value)) {
    // After a flush the text is empty, which also differs from the opening bracket, so the comma
    // is still written before the next member.
    if (text !== start) text += ",";
    text += prefix;
    const memberText = flatText(member, depth + 1);
    if (memberText !== undefined) text += memberText;
    else {
      yield text;
      yield* canonical(member, depth + 1);
      text = "";
    }
    // This is a threshold for flushing, not a maximum: a single long string or flat object still
    // goes out whole.
    if (text.length > CHUNK_LENGTH) {
      yield text;
      text = "";
    }
  }
  yield text + end;
}

/** Fast path for scalars and flat objects, which make up nearly all of a manifest. */
function flatText(value: unknown, depth: number): string | undefined {
  if (depth > MAX_MANIFEST_DEPTH) refuseDepth();
  if (isScalar(value)) return JSON.stringify(value);
  if (!isContainer(value)) refuseTransfer("INVALID_MANIFEST", "Manifest values must be finite JSON data.");
  // A flat object at depth 64 takes the slow path, where its members are checked at depth 65 and
  // refused. An empty one has no members and is still accepted.
  if (Array.isArray(value) || depth === MAX_MANIFEST_DEPTH || !Object.values(value).every(isScalar))
    return undefined;
  // The key list sets the output order as well as the selection. Plain stringify would write key
  // "9" before "10", while code unit order puts "10" first.
  return JSON.stringify(value, Object.keys(value).sort());
}

function* membersOf(value: unknown): Generator<[prefix: string, member: unknown], void, undefined> {
  if (Array.isArray(value)) for (const element of value) yield ["", element];
  else if (isNonArrayObject(value))
    for (const name of Object.keys(value).sort()) yield [`${JSON.stringify(name)}:`, value[name]];
}

/**
 * `Number.isFinite` is false for everything that is not a number, so undefined, NaN and infinities
 * end up in the refusal in `flatText`.
 */
function isScalar(value: unknown): boolean {
  return typeof value === "string" || typeof value === "boolean" || value === null || Number.isFinite(value);
}

function isContainer(value: unknown): value is object {
  return typeof value === "object" && value !== null;
}

export function* snapshotDigest(manifest: unknown): Steps<string> {
  if (!isNonArrayObject(manifest)) refuseTransfer("INVALID_MANIFEST", "A manifest object is required.");
  // The whole top-level `source` field is dropped from a shallow copy, so the caller's manifest is
  // not modified.
  const sealed = Object.fromEntries(Object.entries(manifest).filter(([name]) => name !== "source"));
  const hash = createHash("sha256");
  // The hash depends on the joined text alone, so another chunk length would give the same digest.
  for (const chunk of canonical(sealed)) {
    hash.update(chunk);
    yield;
  }
  return hash.digest("hex");
}

/** Hashes a manifest's canonical JSON, excluding the field that holds this digest. */
export function computeSnapshotSha256(manifest: unknown): string {
  return runToCompletion(snapshotDigest(manifest));
}

type Fields<Required extends string, Optional extends string> = Readonly<
  Record<Required, unknown> & Partial<Record<Optional, unknown>>
>;

/** Validates an object that has every required key and no unknown ones. */
export function objectKeys<Required extends string, Optional extends string = never>(
  value: unknown,
  required: readonly Required[],
  optional: readonly Optional[] = [],
): Fields<Required, Optional> {
  if (!hasMembers(value, required, optional)) refuseFields();
  return value;
}

export function refuseFields(): never {
  refuseTransfer("INVALID_MANIFEST", "Unexpected or missing manifest fields.");
}

function hasMembers<Required extends string, Optional extends string>(
  value: unknown,
  required: readonly Required[],
  optional: readonly Optional[],
): value is Fields<Required, Optional> {
  if (!isNonArrayObject(value)) return false;
  // If every required key exists and the total equals required plus known optional keys, no
  // unknown key can remain. With two required and one optional key present, a fourth key makes 4
  // differ from 3. The two lists must not repeat or share names.
  const known = optional.filter(name => Object.hasOwn(value, name)).length;
  return (
    required.every(name => Object.hasOwn(value, name)) &&
    Object.keys(value).length === required.length + known
  );
}

/** Shallow equality with a flat record. */
export function isSameRecord(value: unknown, record: object): boolean {
  if (!isNonArrayObject(value)) return false;
  const members = Object.entries(record);
  return (
    Object.keys(value).length === members.length &&
    members.every(([name, member]) => Object.hasOwn(value, name) && value[name] === member)
  );
}

export function* areSameRecords(values: readonly unknown[], records: readonly object[]): Steps<boolean> {
  if (values.length !== records.length) return false;
  // Records are matched by position, so the same records in another order are not equal.
  for (const [position, record] of records.entries()) {
    if (!isSameRecord(values[position], record)) return false;
    yield;
  }
  return true;
}

/** Validates an integer from 0 to `max`. */
export function count(value: unknown, max: number, label: string): number {
  if (!isWholeNumber(value, 0)) refuseTransfer("INVALID_MANIFEST", `Invalid ${label}.`);
  // A malformed number and one that is merely too large get different error codes.
  if (value > max)
    refuseTransfer(
      "LIMIT_EXCEEDED",
      `${label} exceeds the explicit transfer limit; no partial transfer was accepted.`,
    );
  return value;
}

export function requireObjectFormat(value: unknown): GitObjectFormat {
  if (value !== "sha1" && value !== "sha256")
    refuseTransfer("INVALID_MANIFEST", "Unsupported Git object format.");
  return value;
}

/** The number of hex digits in an object id. */
export function oidWidth(format: GitObjectFormat): 40 | 64 {
  // The format is checked at run time too, so a bad value throws instead of being treated as
  // SHA-256.
  return requireObjectFormat(format) === "sha1" ? 40 : 64;
}

const HEX_DIGITS = /^[0-9a-f]+$/;
const ZEROS = /^0+$/;

export function validOid(value: unknown, format: GitObjectFormat): value is string {
  return (
    typeof value === "string" &&
    value.length === oidWidth(format) &&
    HEX_DIGITS.test(value) &&
    !ZEROS.test(value)
  );
}

/**
 * Callers pass their own code so that the same defect is reported as an index error when the id
 * came from an index.
 */
export function requireOid(
  value: unknown,
  format: GitObjectFormat,
  code: RepositoryTransferErrorCode = "INVALID_OBJECT",
): string {
  if (!validOid(value, format)) refuseTransfer(code, "Invalid Git object identity.");
  return value;
}

export function decode(bytes: Uint8Array, code: RepositoryTransferErrorCode): string {
  // The `??` operator lets an empty string through, which the cache-tree reader needs for the
  // root's name.
  return decodeStrictUtf8(bytes) ?? refuseTransfer(code, "Invalid UTF-8 is not supported.");
}
