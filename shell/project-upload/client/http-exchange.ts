/**
 * One HTTP/1.1 exchange. Built on `node:http` because `fetch` neither reports flushed bytes nor returns a
 * response that arrives while the body is still being sent.
 */
import {type Agent, request as httpRequest, type IncomingHttpHeaders} from "node:http";
import {request as httpsRequest} from "node:https";
import {setTimeout as sleep} from "node:timers/promises";
import {errnoCode} from "#shared/files/errno.ts";
import {tryParseJson} from "#shared/text/json.ts";

export const REQUEST_TIMEOUTS = {
  idleMs: 60_000,
  requestDeadlineMs: 60_000,
  chunkDeadlineMs: 600_000,
  /** For the best-effort delete and its follow-up. */
  discardMs: 10_000,
} as const;

export const RESPONSE_BYTES = {state: 8 * 1024 * 1024, small: 1024 * 1024} as const;
export const WRITE_SLICE_BYTES = 256 * 1024;
export const RETRY_AFTER_MAX_MS = 120_000;

const BODILESS_METHODS = new Set(["GET", "HEAD", "DELETE"]);

export interface HttpRequestOptions {
  readonly method?: string;
  readonly headers?: Readonly<Record<string, string>>;
  readonly body?: Uint8Array;
  readonly signal?: AbortSignal;
  /** Called with the length of each body slice once it has been flushed. */
  readonly onBytes?: (bytes: number) => void;
  readonly idleTimeoutMs?: number;
  /** Counted from the start of the request, regardless of traffic. */
  readonly deadlineMs?: number;
  readonly maxResponseBytes?: number;
  readonly agent?: Agent;
}

export interface HttpAnswer {
  readonly status: number;
  readonly headers: Readonly<Record<string, IncomingHttpHeaders[string]>>;
  readonly text: string;
}

export interface DecodedResponse {
  readonly status: number;
  /** Undefined unless the response was JSON. */
  readonly body: unknown;
  readonly retryAfterMs: number | undefined;
}

/** A request that produced no response. */
class TransportError extends Error {
  readonly kind: "network" | "aborted" | "too-large";
  readonly code: string | undefined;

  constructor(kind: TransportError["kind"], message: string, code?: string, cause?: unknown) {
    super(message, {cause});
    this.kind = kind;
    this.code = code;
  }
}

export const isNetworkError = (error: unknown) => error instanceof TransportError && error.kind === "network";

const aborted = () => new TransportError("aborted", "The request was aborted.");
const timedOut = (message: string) => new TransportError("network", message, "ETIMEDOUT");
const dropped = (cause?: unknown) =>
  new TransportError("network", "The connection dropped.", errnoCode(cause) ?? "ECONNRESET", cause);

/** Resolves with any response, whatever its status. Never retries or follows redirects. */
export function sendRequest(
  url: string,
  {
    method = "GET",
    headers,
    body,
    signal,
    onBytes,
    idleTimeoutMs = REQUEST_TIMEOUTS.idleMs,
    deadlineMs = REQUEST_TIMEOUTS.requestDeadlineMs,
    maxResponseBytes = RESPONSE_BYTES.small,
    agent,
  }: HttpRequestOptions = {},
): Promise<HttpAnswer> {
  return new Promise((resolve, reject) => {
    if (signal?.aborted) throw aborted();
    const target = new URL(url);
    const hasLength = body !== undefined || !BODILESS_METHODS.has(method);
    const request = (target.protocol === "https:" ? httpsRequest : httpRequest)(target, {
      method,
      headers: {...headers, ...(hasLength && {"content-length": String(body?.length ?? 0)})},
      agent,
      timeout: idleTimeoutMs,
    });
    let finished = false;
    let responded = false;
    let bodyWritten = false;

    function finish(outcome: HttpAnswer | TransportError): void {
      if (finished) return;
      finished = true;
      clearTimeout(deadline);
      signal?.removeEventListener("abort", onAbort);
      // A connection with half a body on it must not return to the pool.
      if (outcome instanceof TransportError || !bodyWritten) request.destroy();
      if (outcome instanceof TransportError) reject(outcome);
      else resolve(outcome);
    }

    /** Once a response has started, its own events decide the outcome. */
    function onRequestError(error: unknown): void {
      if (!responded) finish(dropped(error));
    }

    function writeFrom(offset: number): void {
      if (finished) return;
      if (!body || offset >= body.length) {
        bodyWritten = true;
        request.end();
      } else if (!responded) {
        const slice = body.subarray(offset, offset + WRITE_SLICE_BYTES);
        request.write(slice, error => {
          if (error) return onRequestError(error);
          if (!finished) onBytes?.(slice.length);
          writeFrom(offset + slice.length);
        });
      }
    }

    const deadline = setTimeout(() => finish(timedOut("The request took too long.")), deadlineMs);
    const onAbort = () => finish(aborted());
    signal?.addEventListener("abort", onAbort);
    request.on("timeout", () => finish(timedOut("The connection stalled.")));
    request.on("error", onRequestError);
    request.on("response", response => {
      responded = true;
      const chunks: Buffer[] = [];
      let size = 0;
      response.on("data", (chunk: Buffer) => {
        size += chunk.length;
        if (size <= maxResponseBytes) chunks.push(chunk);
        else finish(new TransportError("too-large", "The server answer was too large."));
      });
      response.on("end", () => {
        const text = Buffer.concat(chunks).toString("utf8");
        finish({status: response.statusCode ?? 0, headers: response.headers, text});
      });
      response.on("error", error => finish(dropped(error)));
      response.on("close", () => finish(dropped()));
    });
    writeFrom(0);
  });
}

export const putChunkOverHttp: typeof sendRequest = (url, options) =>
  sendRequest(url, {deadlineMs: REQUEST_TIMEOUTS.chunkDeadlineMs, ...options, method: "PUT"});

export function decodeAnswer({status, headers, text}: HttpAnswer, now = Date.now()): DecodedResponse {
  const [retryAfter = ""] = [headers["retry-after"]].flat();
  return {status, body: tryParseJson(text), retryAfterMs: parseRetryAfter(retryAfter.trim(), now)};
}

function parseRetryAfter(value: string, now: number): number | undefined {
  // `Date.parse` would also accept "-5" or "1.5"; every HTTP date starts with the name of the day.
  const date = /^[a-z]{3}/i.test(value) ? Date.parse(value) : Number.NaN;
  const delay = /^\d+$/.test(value) ? Number(value) * 1000 : date - now;
  return Number.isFinite(delay) ? Math.min(Math.max(delay, 0), RETRY_AFTER_MAX_MS) : undefined;
}

export async function abortableSleep(ms: number, signal?: AbortSignal): Promise<void> {
  await sleep(Math.max(0, ms), undefined, {signal}).catch(() => {
    throw aborted();
  });
}
