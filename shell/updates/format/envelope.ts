/*
 * Checks that an update's payload was signed by one of the configured Ed25519 keys.
 * `preparePinnedKeys` turns the configuration into key objects, and `verifyEnvelope` needs that
 * list to match signatures by key id. Signing and checking must both use the message from
 * `signatureMessage`: the signature covers the prefix and the decoded payload, not the base64 text
 * or the rest of the envelope.
 */
import {createPublicKey, type KeyObject, verify} from "node:crypto";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {matches} from "#shared/service/fields.ts";
import {LIMITS} from "./limits.ts";
import {MANIFEST_FORMAT} from "./manifest.ts";
import {exactKeys, isCount, isList, parseJson, strictBase64} from "./values.ts";

export const ENVELOPE_FORMAT = "lumora-renderer-envelope/1";
/** The feed file. Its content is JSON, which is also valid YAML. */
export const ENVELOPE_NAME = "renderer-beta.yml";

/** Domain separation: a signature that the same key made for another purpose never verifies here. */
const SIGNATURE_PREFIX = Buffer.from(`${MANIFEST_FORMAT}\n`);
const SIGNATURE_BYTES = 64;

/** The RFC 8410 SubjectPublicKeyInfo header of an Ed25519 key; the 32 raw key bytes follow it. */
const KEY_HEADER = Buffer.from("302a300506032b6570032100", "hex");
/**
 * 12 header bytes and 32 key bytes make 44, which is 60 characters of base64 and fits the cap of
 * 64 in `importKey`.
 */
const KEY_BYTES = KEY_HEADER.length + 32;
const KEY_ID = /^[0-9a-f]{16}$/;
const MAX_KEYS = 8;

export interface InterfaceUpdateEnvelope {
  readonly format: typeof ENVELOPE_FORMAT;
  /** The manifest's bytes in base64. */
  readonly payload: string;
  readonly signatures: readonly {
    readonly keyId: string;
    readonly algorithm: "ed25519";
    readonly signature: string;
  }[];
}

export interface PinnedUpdateKey {
  readonly id: string;
  readonly key: KeyObject;
}

export const keyIdFor = (der: Uint8Array): string => sha256Hex(der).slice(0, 16);

export const signatureMessage = (payload: Uint8Array): Buffer => Buffer.concat([SIGNATURE_PREFIX, payload]);

/** Validates and imports the configuration's `rendererUpdateKeys`. */
export function preparePinnedKeys(list: unknown): readonly PinnedUpdateKey[] {
  if (!isList(list, MAX_KEYS)) throw new Error("Invalid pinned key list");
  const keys: PinnedUpdateKey[] = [];
  for (const entry of list) {
    const key = importKey(entry);
    // One malformed or repeated key rejects the whole list; it is not skipped.
    if (!key || keys.some(({id}) => id === key.id)) throw new Error("Invalid pinned key");
    keys.push(key);
  }
  return keys;
}

function importKey(entry: unknown): PinnedUpdateKey | undefined {
  if (!exactKeys(entry, ["id", "publicKey"])) return undefined;
  const der = strictBase64(entry.publicKey, 64);
  if (der?.length !== KEY_BYTES || !der.subarray(0, KEY_HEADER.length).equals(KEY_HEADER)) return undefined;
  const id = keyIdFor(der);
  // The configured id must equal the one derived from the key, so an id paired with another key is
  // refused.
  return entry.id === id ? {id, key: createPublicKey({key: der, format: "der", type: "spki"})} : undefined;
}

/** Returns the exact bytes that a pinned key signed. Nothing inside the payload is parsed here. */
export function verifyEnvelope(
  bytes: Uint8Array,
  keys: readonly PinnedUpdateKey[],
): {readonly payload: Buffer; readonly keyId: string} {
  if (!isCount(bytes.length, LIMITS.envelope)) throw new Error("Invalid envelope size");
  const envelope = parseJson(bytes);
  if (!exactKeys(envelope, ["format", "payload", "signatures"]) || envelope.format !== ENVELOPE_FORMAT)
    throw new Error("Invalid envelope");
  // The cap counts base64 characters: 192 KiB of text decode to at most 144 KiB.
  const payload = strictBase64(envelope.payload, LIMITS.payload);
  if (!payload) throw new Error("Invalid envelope payload");
  if (!isList(envelope.signatures, LIMITS.signatures)) throw new Error("Invalid envelope signatures");
  // All signatures are parsed before one is verified, so a malformed entry rejects the envelope
  // even beside a valid signature.
  const signatures = envelope.signatures.map(parseSignature);

  const message = signatureMessage(payload);
  // One match is enough. A signature with an unknown key id is passed over, so an envelope may
  // also carry signatures from keys that are not pinned here.
  const trusted = signatures.find(({keyId, signature}) =>
    keys.some(({id, key}) => id === keyId && verifies(message, key, signature)),
  );
  if (!trusted) throw new Error("No trusted signature");
  return {payload, keyId: trusted.keyId};
}

function parseSignature(entry: unknown): {readonly keyId: string; readonly signature: Buffer} {
  if (exactKeys(entry, ["keyId", "algorithm", "signature"]) && entry.algorithm === "ed25519") {
    const signature = strictBase64(entry.signature, 88);
    if (matches(entry.keyId, KEY_ID) && signature?.length === SIGNATURE_BYTES)
      return {keyId: entry.keyId, signature};
  }
  throw new Error("Invalid envelope signature");
}

function verifies(message: Buffer, key: KeyObject, signature: Buffer): boolean {
  try {
    // The algorithm is null because Ed25519 fixes its own hash.
    return verify(null, message, key, signature);
  } catch {
    // An exception counts as no match, so the search goes on to the next signature.
    return false;
  }
}
