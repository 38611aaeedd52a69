import {compactDecrypt} from "jose";
import {onTestFinished, vi} from "vitest";
import {ENCRYPTED_BODY_TYPE} from "#shared/service/request-encryption.ts";
import {importRequestEncryptionKey, serviceKeys} from "../lib/service/request-keys.ts";
import {makeTestKey} from "../lib/service/testing/keys.ts";

/** A number is a status with an empty body, a `Response` is sent as it is, and anything else is JSON. */
type Reply = number | object;

/** Receives the request's JSON body, decrypted if necessary, and returns a `Reply` or a promise of one. */
type Handler = (body: unknown) => unknown;

class RequestHandler {
  readonly handle: (request: Request, body: unknown) => unknown;

  constructor(handle: RequestHandler["handle"]) {
    this.handle = handle;
  }
}

/** A handler that also needs the query, the headers or the abort signal. */
export const withRequest = (handle: RequestHandler["handle"]) => new RequestHandler(handle);

export type FakeRoutes = Record<string, Reply | Handler>;

/** One key pair per test file: generating it is slow. */
let keyPair: ReturnType<typeof makeTestKey> | undefined;
const serviceKey = () => (keyPair ??= makeTestKey());

async function readBody(request: Request): Promise<unknown> {
  const text = await request.clone().text();
  if (request.headers.get("Content-Type") !== ENCRYPTED_BODY_TYPE) return text ? JSON.parse(text) : undefined;
  const {plaintext} = await compactDecrypt(text, (await serviceKey()).privateKey);
  return JSON.parse(new TextDecoder().decode(plaintext));
}

function toResponse(reply: unknown): Response {
  if (reply instanceof Response) return reply.clone();
  return typeof reply === "number" ? new Response(null, {status: reply}) : Response.json(reply ?? {});
}

async function respond(route: FakeRoutes[string], request: Request): Promise<Response> {
  const body = await readBody(request);
  if (route instanceof RequestHandler) return toResponse(await route.handle(request, body));
  return toResponse(typeof route === "function" ? await route(body) : route);
}

function rejectOnAbort(signal: AbortSignal): Promise<never> {
  return new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason)));
}

/**
 * Stubs `fetch` until the test ends. Routes are keyed "METHOD /path" (without `/api` or the query) and may be
 * changed during the test; unlisted routes respond with 404. Returns the keys of the requests made so far.
 */
export function fakeService(routes: FakeRoutes): string[] {
  const requests: string[] = [];
  const realFetch = globalThis.fetch;

  const fetchSpy = vi.spyOn(globalThis, "fetch").mockImplementation(async (input, init) => {
    const request = new Request(input, init);
    const {pathname} = new URL(request.url);
    if (!pathname.startsWith("/api/")) return realFetch(request);
    request.signal.throwIfAborted();
    const key = `${request.method} ${pathname.slice("/api".length)}`;
    requests.push(key);
    return Promise.race([respond(routes[key] ?? 404, request), rejectOnAbort(request.signal)]);
  });

  // The client refuses to fetch a key over plain HTTP, which is all that the test server supports.
  const keySpy = vi
    .spyOn(serviceKeys, "fetchRequestEncryptionKey")
    .mockImplementation(async () => importRequestEncryptionKey((await serviceKey()).record));

  onTestFinished(() => {
    fetchSpy.mockRestore();
    keySpy.mockRestore();
  });
  return requests;
}
