/*
 * Fetches one URL into a Buffer, counting bytes as they arrive, so that an oversized body is given
 * up at the chunk that crosses the limit. All three timeouts abort one shared controller, each
 * with its own message, and whichever fires first rejects the wait in progress.
 */
import {scheduleUnref} from "#shared/schedule-unref.ts";
import {untilAborted} from "#shared/until-aborted.ts";
import {LIMITS} from "../format/limits.ts";

export type Fetch = (url: string, init: RequestInit) => Promise<Response>;

export interface DownloadOptions {
  /** The largest acceptable body, in bytes. */
  readonly limit: number;
  /** The body must be exactly `limit` bytes long. */
  readonly exact?: boolean;
  readonly onProgress?: (received: number) => void;
}

const REQUEST = {method: "GET", cache: "no-store", redirect: "error", headers: {Accept: "*/*"}} as const;

/** Downloads a bounded body into memory. The timeouts hold even if `fetch` ignores its abort signal. */
export async function fetchBytes(
  fetch: Fetch,
  url: string,
  {limit, exact = false, onProgress}: DownloadOptions,
): Promise<Buffer> {
  const controller = new AbortController();
  const {signal} = controller;
  const abortAfter = (ms: number, message: string) =>
    scheduleUnref(() => controller.abort(new Error(message)), ms);
  // The timer starts at this call, because the argument of `finally` is evaluated at once; what
  // `finally` runs later is the function that cancels it. Each chunk thus gets a fresh idle
  // period.
  const withDeadline = <Result>(work: Promise<Result>, ms: number, message: string) =>
    untilAborted(work, signal).finally(abortAfter(ms, message));

  const cancelTimeout = abortAfter(LIMITS.downloadTimeout, "Download timed out");
  let reader: ReadableStreamDefaultReader<Uint8Array> | undefined;
  try {
    const request = fetch(url, {...REQUEST, signal});
    const response = await withDeadline(request, LIMITS.headersTimeout, "Download did not respond");
    reader = response.body?.getReader();
    if (!response.ok || !reader) throw new Error("Download failed");
    // A missing header becomes 0 and an unparsable one NaN. Neither fails the comparisons below,
    // so the running count decides.
    const declared = Number(response.headers.get("content-length"));
    if (declared > limit || (exact && declared > 0 && declared !== limit))
      throw new Error("Unexpected download size");

    const chunks: Uint8Array[] = [];
    let received = 0;
    while (true) {
      const {done, value} = await withDeadline(reader.read(), LIMITS.idleTimeout, "Download stalled");
      if (done) break;
      received += value.length;
      if (received > limit) throw new Error("Download exceeded the expected size");
      chunks.push(value);
      onProgress?.(received);
    }
    if (exact && received !== limit) throw new Error("Download size mismatch");
    return Buffer.concat(chunks);
  } finally {
    cancelTimeout();
    // Gives up a body that a size check or timeout left unread.
    reader?.cancel().catch(() => {
      // The stream has already failed, and that failure is the one being thrown.
    });
    controller.abort();
  }
}
