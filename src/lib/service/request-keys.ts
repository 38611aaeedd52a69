import {base64url, calculateJwkThumbprint, importJWK} from "jose";
import type {RequestEncryptionKey} from "#shared/service/request-encryption.ts";

const KEY_LIFE_MS = 60_000;
const FETCH_LIMIT_MS = 5_000;
const ANSWER_MAX_BYTES = 8_192;
const CACHE_MAX_ORIGINS = 32;
const MODULUS_BYTES = 384;
const LOOPBACK_HOSTS = new Set(["localhost", "127.0.0.1", "[::1]"]);

/**
 * Every refusal about keys and encryption. It carries no reason: whatever was wrong, the message was not sent and
 * the caller says so in one sentence.
 */
export class RequestEncryptionError extends Error {}

const refuse = (): never => {
  throw new RequestEncryptionError();
};

/** The imported keys of checked records. A record counts as checked by being in here, never by its content. */
const publicKeys = new WeakMap<object, CryptoKey>();

function readKeyRecord(record: unknown): RequestEncryptionKey {
  if (typeof record !== "object" || record === null) return refuse();
  if (!("version" in record && "kid" in record && "jwk" in record) || record.version !== 1) return refuse();
  const {kid, jwk} = record;
  if (typeof kid !== "string" || !/^[\w-]+$/.test(kid)) return refuse();
  if (typeof jwk !== "object" || jwk === null) return refuse();
  if (!("kty" in jwk && "n" in jwk && "e" in jwk && "alg" in jwk)) return refuse();
  const {kty, n, e, alg} = jwk;
  if (kty !== "RSA" || alg !== "RSA-OAEP-256" || e !== "AQAB") return refuse();
  if (typeof n !== "string" || !/^[\w-]{512}$/.test(n)) return refuse();
  return Object.freeze({version: 1, kid, jwk: Object.freeze({kty, n, e, alg})});
}

/** Checks a key record and answers the frozen copy that encryption accepts. */
export async function importRequestEncryptionKey(record: unknown): Promise<RequestEncryptionKey> {
  if (isImported(record)) return record;
  const key = readKeyRecord(record);
  const modulus = base64url.decode(key.jwk.n);
  // A shorter modulus with leading zeros would pass for a key of full length.
  if (modulus.length !== MODULUS_BYTES || (modulus[0] ?? 0) < 0x80) return refuse();
  if ((await calculateJwkThumbprint(key.jwk, "sha256")) !== key.kid) return refuse();
  const publicKey = await importJWK(key.jwk, key.jwk.alg);
  if (publicKey instanceof Uint8Array) return refuse();
  publicKeys.set(key, publicKey);
  return key;
}

function isImported(record: unknown): record is RequestEncryptionKey {
  return typeof record === "object" && record !== null && publicKeys.has(record);
}

export const publicKeyOf = (key: RequestEncryptionKey): CryptoKey => publicKeys.get(key) ?? refuse();

async function readBounded(response: Response): Promise<string> {
  const reader = (response.body ?? refuse()).getReader();
  const decoder = new TextDecoder("utf-8", {fatal: true});
  let text = "";
  let received = 0;
  try {
    for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
      received += chunk.value.length;
      if (received > ANSWER_MAX_BYTES) return refuse();
      text += decoder.decode(chunk.value, {stream: true});
    }
    return text + decoder.decode();
  } finally {
    await reader.cancel().catch(() => undefined);
    reader.releaseLock();
  }
}

function originOf(serviceAddress: string, allowLoopbackHttp: boolean): string {
  const url = URL.parse(serviceAddress) ?? refuse();
  const isSafe =
    url.protocol === "https:" ||
    (url.protocol === "http:" && allowLoopbackHttp && LOOPBACK_HOSTS.has(url.hostname));
  if (!isSafe || url.username || url.password || url.pathname !== "/" || url.search || url.hash)
    return refuse();
  return url.origin;
}

const abortReason = (signal: AbortSignal): unknown =>
  signal.reason ?? new DOMException("The request was aborted.", "AbortError");

/** Waits for work that others share: an abort ends this wait alone. */
async function waitUnder<T>(work: Promise<T>, signal: AbortSignal | undefined): Promise<T> {
  if (!signal) return work;
  const {promise: aborted, reject} = Promise.withResolvers<never>();
  const onAbort = () => reject(abortReason(signal));
  signal.addEventListener("abort", onAbort, {once: true});
  try {
    const result = await Promise.race([work, aborted]);
    if (signal.aborted) throw abortReason(signal);
    return result;
  } finally {
    signal.removeEventListener("abort", onAbort);
  }
}

interface CachedKey {
  readonly key: Promise<RequestEncryptionKey>;
  /** Missing while the fetch runs. */
  expiresAt?: number;
}

interface RequestKeysOptions {
  readonly fetch?: typeof globalThis.fetch;
  readonly now?: () => number;
  readonly timeLimit?: (ms: number) => AbortSignal;
}

export interface KeyFetchOptions {
  readonly signal?: AbortSignal;
  readonly allowLoopbackHttp?: boolean;
}

/** The service's own keys: one fetch per origin and minute, shared by all who wait for it. */
export function createRequestKeys({
  fetch = (...request) => globalThis.fetch(...request),
  now = Date.now,
  timeLimit = ms => AbortSignal.timeout(ms),
}: RequestKeysOptions = {}) {
  const cache = new Map<string, CachedKey>();

  const fetchKey = async (origin: string) => {
    const response = await fetch(`${origin}/api/request-encryption`, {
      credentials: "omit",
      redirect: "error",
      signal: timeLimit(FETCH_LIMIT_MS),
    });
    if (!response.ok) return refuse();
    return importRequestEncryptionKey(JSON.parse(await readBounded(response)));
  };

  const makeRoom = () => {
    if (cache.size < CACHE_MAX_ORIGINS) return;
    const finished = [...cache].find(([, entry]) => entry.expiresAt !== undefined);
    cache.delete((finished ?? refuse())[0]);
  };

  const sharedKey = (origin: string): Promise<RequestEncryptionKey> => {
    const held = cache.get(origin);
    if (held && (held.expiresAt === undefined || held.expiresAt > now())) return held.key;
    cache.delete(origin);
    makeRoom();
    const entry: CachedKey = {key: fetchKey(origin)};
    cache.set(origin, entry);
    entry.key.then(
      () => {
        entry.expiresAt = now() + KEY_LIFE_MS;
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
      if (signal?.aborted) throw abortReason(signal);
      const origin = originOf(serviceAddress, allowLoopbackHttp);
      return waitUnder(sharedKey(origin), signal);
    },
  };
}

/** The window's key cache. */
export const serviceKeys = createRequestKeys();
