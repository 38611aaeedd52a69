import {calculateJwkThumbprint} from "jose";
import {beforeAll, expect, test, vi} from "vitest";
import {createRequestKeys, importRequestEncryptionKey} from "./request-keys.ts";
import {makeTestKey} from "./testing/keys.ts";

const SERVICE = "https://lumora.test";
let record: Awaited<ReturnType<typeof makeTestKey>>["record"];

beforeAll(async () => {
  record = (await makeTestKey()).record;
});

test("imports only a full-length key whose kid is its thumbprint, and only once", async () => {
  const withJwk = async (change: object) => {
    const jwk = {...record.jwk, ...change};
    return {...record, jwk, kid: await calculateJwkThumbprint(jwk).catch(() => record.kid)};
  };
  const refused: unknown[] = [
    null,
    {...record, version: 2},
    {...record, kid: ""},
    {...record, kid: "another"},
    {version: 1, kid: record.kid},
    await withJwk({e: "Aw"}),
    await withJwk({alg: "RSA-OAEP"}),
    await withJwk({kty: "EC"}),
    await withJwk({n: record.jwk.n.slice(4)}),
    // Same byte length, but the leading zero makes the modulus shorter.
    await withJwk({n: `AA${record.jwk.n.slice(2)}`}),
    await withJwk({n: `=${record.jwk.n.slice(1)}`}),
  ];
  for (const key of refused) await expect(importRequestEncryptionKey(key)).rejects.toThrow();

  const imported = await importRequestEncryptionKey(record);
  expect(imported).toEqual(record);
  expect(Object.isFrozen(imported) && Object.isFrozen(imported.jwk)).toBe(true);
  expect(await importRequestEncryptionKey(imported)).toBe(imported);
  expect(await importRequestEncryptionKey({...imported})).not.toBe(imported);
});

function serveKeys(respond: () => BodyInit | null = () => JSON.stringify(record)) {
  let time = 0;
  const fetch = vi.fn<typeof globalThis.fetch>(async () => new Response(respond()));
  const keys = createRequestKeys({fetch, now: () => time});
  return {
    ...keys,
    fetch,
    pass: (ms: number) => {
      time += ms;
    },
  };
}

test("caches the key for a minute and shares an in-flight fetch", async () => {
  const {fetchRequestEncryptionKey, fetch, pass} = serveKeys();
  const [first, second] = await Promise.all([
    fetchRequestEncryptionKey(SERVICE),
    fetchRequestEncryptionKey(`${SERVICE}/`),
  ]);
  expect(second).toBe(first);
  pass(10_000);
  await fetchRequestEncryptionKey(SERVICE);
  expect(fetch).toHaveBeenCalledOnce();
  expect(fetch.mock.calls[0]?.[0]).toBe(`${SERVICE}/api/request-encryption`);
  expect(fetch.mock.calls[0]?.[1]).toMatchObject({credentials: "omit", redirect: "error"});
  pass(60_000);
  await fetchRequestEncryptionKey(SERVICE);
  expect(fetch).toHaveBeenCalledTimes(2);
});

test("an abort rejects only its own caller", async () => {
  const {fetchRequestEncryptionKey, fetch} = serveKeys();
  const leaving = new AbortController();
  const left = fetchRequestEncryptionKey(SERVICE, {signal: leaving.signal});
  const staying = fetchRequestEncryptionKey(SERVICE, {signal: new AbortController().signal});
  leaving.abort("left");
  await expect(left).rejects.toBe("left");
  expect(await staying).toEqual(record);
  await expect(fetchRequestEncryptionKey(SERVICE, {signal: leaving.signal})).rejects.toBe("left");
  expect(fetch).toHaveBeenCalledOnce();
});

test("rejects oversized or malformed responses and does not cache failures", async () => {
  const padded = (bytes: number) => JSON.stringify(record).padEnd(bytes);
  const bodies = ["", "{", new Uint8Array([0x22, 0xff, 0x22]), null, padded(8_193), padded(8_192)];
  const {fetchRequestEncryptionKey, fetch} = serveKeys(() => bodies.shift() ?? null);
  for (let refused = 0; refused < 5; refused++)
    await expect(fetchRequestEncryptionKey(SERVICE)).rejects.toThrow();
  expect(await fetchRequestEncryptionKey(SERVICE)).toEqual(record);
  expect(fetch).toHaveBeenCalledTimes(6);

  fetch.mockResolvedValueOnce(new Response(JSON.stringify(record), {status: 503}));
  await expect(fetchRequestEncryptionKey("https://another.test")).rejects.toThrow();

  const limit = new AbortController();
  const timeoutSignal = vi.fn(() => limit.signal);
  const silent = createRequestKeys({
    timeoutSignal,
    fetch: (_, {signal} = {}) =>
      new Promise((_resolve, reject) => signal?.addEventListener("abort", () => reject(signal.reason))),
  });
  const waiting = silent.fetchRequestEncryptionKey(SERVICE);
  limit.abort();
  await expect(waiting).rejects.toThrow();
  expect(timeoutSignal).toHaveBeenCalledExactlyOnceWith(5_000);
});

test("fetches keys only from a bare HTTPS origin", async () => {
  const {fetchRequestEncryptionKey, fetch} = serveKeys();
  for (const address of [
    "http://lumora.test",
    "http://127.0.0.1:3001",
    "https://user@lumora.test",
    "https://lumora.test/path",
    "https://lumora.test/?query",
    "https://lumora.test/#fragment",
    "lumora.test",
  ])
    await expect(fetchRequestEncryptionKey(address)).rejects.toThrow();
  const allowLoopbackHttp = true;
  await expect(fetchRequestEncryptionKey("http://lumora.test", {allowLoopbackHttp})).rejects.toThrow();
  expect(fetch).not.toHaveBeenCalled();
  expect(await fetchRequestEncryptionKey("http://[::1]:3001", {allowLoopbackHttp})).toEqual(record);
});

test("caches 32 origins and never evicts an in-flight fetch", async () => {
  const gates = new Map<string, () => void>();
  const fetch = vi.fn<typeof globalThis.fetch>(async address => {
    const {promise, resolve} = Promise.withResolvers<void>();
    gates.set(new URL(String(address)).hostname, resolve);
    await promise;
    return Response.json(record);
  });
  const {fetchRequestEncryptionKey} = createRequestKeys({fetch, now: () => 0});
  const waits = Array.from({length: 32}, (_, index) => fetchRequestEncryptionKey(`https://s${index}.test`));
  await expect(fetchRequestEncryptionKey("https://s32.test")).rejects.toThrow();

  gates.get("s3.test")?.();
  await waits[3];
  const late = fetchRequestEncryptionKey("https://s32.test");
  for (const open of gates.values()) open();
  await Promise.all([...waits, late]);
  const again = fetchRequestEncryptionKey("https://s3.test");
  expect(fetch).toHaveBeenCalledTimes(34);
  gates.get("s3.test")?.();
  await again;
});
