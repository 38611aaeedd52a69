import {base64url, calculateJwkThumbprint, importJWK} from "jose";
import * as z from "zod/mini";
import type {RequestEncryptionKey} from "#shared/service/request-encryption.ts";
import {untilAborted} from "#shared/until-aborted.ts";

const KEY_TTL_MS = 60_000;
const FETCH_TIMEOUT_MS = 5_000;
const RESPONSE_MAX_BYTES = 8_192;
const CACHE_MAX_ORIGINS = 32;
const MODULUS_BYTES = 384;
const LOOPBACK_HOSTS = new Set(["localhost", "127.0.0.1", "[::1]"]);

/**
 * Any key or encryption failure. It has no details on purpose: the caller shows the same message for all
 * of them.
 */
export class RequestEncryptionError extends Error {}

const fail = (): never => {
  throw new RequestEncryptionError();
};

/** Imported keys by record identity, so a look-alike object cannot skip validation. */
const publicKeys = new WeakMap<object, CryptoKey>();

const keyRecordSchema = z.object({
  version: z.literal(1),
  kid: z.string().check(z.regex(/^[\w-]+$/)),
  jwk: z.object({
    kty: z.literal("RSA"),
    n: z.string().check(z.regex(/^[\w-]{512}$/)),
    e: z.literal("AQAB"),
    alg: z.literal("RSA-OAEP-256"),
  }),
});

function readKeyRecord(record: unknown): RequestEncryptionKey {
  const key = keyRecordSchema.safeParse(record).data ?? fail();
  return Object.freeze({...key, jwk: Object.freeze(key.jwk)});
}

/** Validates a key record and returns the frozen copy that `publicKeyOf` accepts. */
export async function importRequestEncryptionKey(record: unknown): Promise<RequestEncryptionKey> {
  if (isImported(record)) return record;
  const key = readKeyRecord(record);
  const modulus = base64url.decode(key.jwk.n);
  // A shorter modulus with leading zeros would pass for a key of full length.
  if (modulus.length !== MODULUS_BYTES || (modulus[0] ?? 0) < 0x80) return fail();
  if ((await calculateJwkThumbprint(key.jwk, "sha256")) !== key.kid) return fail();
  const publicKey = await importJWK(key.jwk, key.jwk.alg);
  if (publicKey instanceof Uint8Array) return fail();
  publicKeys.set(key, publicKey);
  return key;
}

function isImported(record: unknown): record is RequestEncryptionKey {
  return typeof record === "object" && record !== null && publicKeys.has(record);
}

export const publicKeyOf = (key: RequestEncryptionKey): CryptoKey => publicKeys.get(key) ?? fail();

async function readBounded(response: Response): Promise<string> {
  const reader = (response.body ?? fail()).getReader();
  const decoder = new TextDecoder("utf-8", {fatal: true});
  let text = "";
  let received = 0;
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      received += chunk.value.length;
      if (received > RESPONSE_MAX_BYTES) return fail();
      text += decoder.decode(chunk.value, {stream: true});
    }
    return text + decoder.decode();
  } finally {
    await reader.cancel().catch(() => undefined);
    reader.releaseLock();
  }
}

function originOf(serviceAddress: string, allowLoopbackHttp: boolean): string {
  const url = URL.parse(serviceAddress) ?? fail();
  const isSafe =
    url.protocol === "https:" ||
    (url.protocol === "http:" && allowLoopbackHttp && LOOPBACK_HOSTS.has(url.hostname));
  if (!isSafe || url.username || url.password || url.pathname !== "/" || url.search || url.hash)
    return fail();
  return url.origin;
}

interface CachedKey {
  readonly key: Promise<RequestEncryptionKey>;
  /** Unset while the fetch is in flight. */
  expiresAt?: number;
}

interface RequestKeysOptions {
  readonly fetch?: typeof globalThis.fetch;
  readonly now?: () => number;
  readonly timeoutSignal?: (ms: number) => AbortSignal;
}

export interface KeyFetchOptions {
  readonly signal?: AbortSignal;
  readonly allowLoopbackHttp?: boolean;
}

/** Caches service keys per origin for a minute. Concurrent callers share one fetch. */
export function createRequestKeys({
  fetch = (...request) => globalThis.fetch(...request),
  now = Date.now,
  timeoutSignal = ms => AbortSignal.timeout(ms),
}: RequestKeysOptions = {}) {
  const cache = new Map<string, CachedKey>();

  const fetchKey = async (origin: string) => {
    const response = await fetch(`${origin}/api/request-encryption`, {
      credentials: "omit",
      redirect: "error",
      signal: timeoutSignal(FETCH_TIMEOUT_MS),
    });
    if (!response.ok) return fail();
    return importRequestEncryptionKey(JSON.parse(await readBounded(response)));
  };

  const evictIfFull = () => {
    if (cache.size < CACHE_MAX_ORIGINS) return;
    const finished = [...cache].find(([, entry]) => entry.expiresAt !== undefined);
    cache.delete((finished ?? fail())[0]);
  };

  const sharedKey = (origin: string): Promise<RequestEncryptionKey> => {
    const cached = cache.get(origin);
    if (cached && (cached.expiresAt === undefined || cached.expiresAt > now())) return cached.key;
    cache.delete(origin);
    evictIfFull();
    const entry: CachedKey = {key: fetchKey(origin)};
    cache.set(origin, entry);
    entry.key.then(
      () => {
        entry.expiresAt = now() + KEY_TTL_MS;
      },
      () => {
        if (cache.get(origin) === entry) cache.delete(origin);
      },
    );
    return entry.key;
  };

  return {
    async fetchRequestEncryptionKey(
      serviceAddress: string,
      {signal, allowLoopbackHttp = false}: KeyFetchOptions = {},
    ): Promise<RequestEncryptionKey> {
      signal?.throwIfAborted();
      const key = sharedKey(originOf(serviceAddress, allowLoopbackHttp));
      // An abort rejects this caller without cancelling the shared fetch.
      return signal ? untilAborted(key, signal) : key;
    },
  };
}

/** The window's key cache. */
export const serviceKeys = createRequestKeys();
