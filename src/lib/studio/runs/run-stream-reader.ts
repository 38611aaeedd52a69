import * as z from "zod/mini";
import {scheduleOnce} from "#shared/schedule.ts";
import {id, lenient, lenientList} from "#shared/service/lenient.ts";
import {API_ACCEPT_HEADER, apiPath} from "#src/lib/service/api.ts";
import {CAPABILITY_HEADER} from "#src/lib/service/run-route.ts";
import type {RunStreamFrame} from "./room-merge.ts";
import {RUN_STREAM_POLL_MS, RUN_STREAM_RENEW_BEFORE_MS, RUN_STREAM_RETRY_DELAYS_MS} from "./run-order.ts";
import {readRunStreamFrames} from "./run-stream-frames.ts";

const LIST_TIMEOUT_MS = 10_000;
const MIN_INTERVAL_MS = 500;
const MIN_RENEWAL_MS = 1_000;
const RENEWAL_MARGIN_MS = 50;

export interface RunStreamOptions {
  /** The poll interval, evaluated before each wait. */
  readonly interval?: () => number;
  /** Subscribes to wake-ups, which poll immediately. */
  readonly subscribe?: (wake: () => void) => () => void;
  readonly fetch?: typeof globalThis.fetch;
  readonly timeoutSignal?: (ms: number) => AbortSignal;
}

const grantSchema = z.object({runId: id, capability: z.string(), expiresAt: lenient(z.number())});
const grantListSchema = z.object({enabled: lenient(z.boolean()), streams: lenientList(grantSchema)});
type Grant = z.infer<typeof grantSchema>;

interface OpenStream {
  readonly abort: AbortController;
  readonly expiresAt: number | undefined;
  readonly stopRenewal: () => void;
}

/**
 * Follows a project's streaming replies, one stream per run. `onFrame` receives every frame, and null when a run is
 * withdrawn. Failures are silent: the room socket delivers the same data, only later.
 */
export function subscribeRunStreams(
  serverUrl: string,
  roomId: string,
  token: string,
  onFrame: (runId: string, frame: RunStreamFrame | null) => void,
  {
    interval = () => RUN_STREAM_POLL_MS,
    subscribe = () => () => undefined,
    fetch = (...request) => globalThis.fetch(...request),
    timeoutSignal = ms => AbortSignal.timeout(ms),
  }: RunStreamOptions = {},
): () => void {
  const stopped = new AbortController();
  const openStreams = new Map<string, OpenStream>();
  const delivered = new Set<string>();
  const failures = new Map<string, number>();
  let isEnabled = true;
  let isListing = false;
  let isListWanted = false;
  let cancelPoll = () => {};
  let stopRetry = () => {};

  const get = (path: string, signal: AbortSignal, headers: Readonly<Record<string, string>> = {}) =>
    fetch(`${serverUrl}/api${path}`, {
      headers: {Accept: API_ACCEPT_HEADER, Authorization: `Bearer ${token}`, ...headers},
      credentials: "omit",
      redirect: "error",
      signal,
    });

  const drop = (runId: string) => {
    openStreams.get(runId)?.abort.abort();
    openStreams.get(runId)?.stopRenewal();
    openStreams.delete(runId);
  };

  const withdrawExcept = (granted: ReadonlySet<string>) => {
    for (const runId of new Set([...openStreams.keys(), ...delivered])) {
      if (granted.has(runId)) continue;
      drop(runId);
      delivered.delete(runId);
      failures.delete(runId);
      onFrame(runId, null);
    }
  };

  const follow = async ({runId, capability}: Grant, stream: OpenStream) => {
    const {signal} = stream.abort;
    try {
      const path = apiPath`/runs/${runId}/stream`;
      const response = await get(path, signal, {[CAPABILITY_HEADER]: capability});
      if (response.ok && response.body)
        for await (const frame of readRunStreamFrames(response.body, runId)) {
          if (signal.aborted) break;
          failures.delete(runId);
          delivered.add(runId);
          onFrame(runId, frame);
        }
    } catch {
      // The next poll reopens the stream.
    }
    // A renewed or withdrawn stream needs no retry.
    if (signal.aborted || openStreams.get(runId) !== stream) return;
    drop(runId);
    const endings = failures.get(runId) ?? 0;
    failures.set(runId, endings + 1);
    stopRetry();
    const delay = RUN_STREAM_RETRY_DELAYS_MS[endings] ?? RUN_STREAM_RETRY_DELAYS_MS[4];
    stopRetry = scheduleOnce(() => void list(), delay);
  };

  const open = (grant: Grant) => {
    const {runId, expiresAt} = grant;
    const current = openStreams.get(runId);
    if (current?.expiresAt !== undefined && current.expiresAt - Date.now() > RUN_STREAM_RENEW_BEFORE_MS)
      return;
    drop(runId);
    const renewIn = (expiresAt ?? 0) - Date.now() - RUN_STREAM_RENEW_BEFORE_MS + RENEWAL_MARGIN_MS;
    const stream: OpenStream = {
      abort: new AbortController(),
      expiresAt,
      stopRenewal:
        expiresAt === undefined
          ? () => {}
          : scheduleOnce(() => void list(), Math.max(MIN_RENEWAL_MS, renewIn)),
    };
    openStreams.set(runId, stream);
    void follow(grant, stream);
  };

  const listOnce = async (signal: AbortSignal) => {
    const response = await get(apiPath`/rooms/${roomId}/run-streams`, signal);
    if (stopped.signal.aborted) return;
    if (response.status === 404) isEnabled = false;
    if (response.status === 401 || response.status === 403) withdrawExcept(new Set());
    if (!response.ok) return;
    const {enabled, streams: grants} = grantListSchema.parse(await response.json());
    if (stopped.signal.aborted) return;
    if (enabled === false) {
      isEnabled = false;
      return;
    }
    withdrawExcept(new Set(grants.map(grant => grant.runId)));
    for (const grant of grants) open(grant);
  };

  const list = async (): Promise<void> => {
    if (isListing) {
      isListWanted = true;
      return;
    }
    isListing = true;
    do {
      isListWanted = false;
      if (!isEnabled || stopped.signal.aborted) break;
      const signal = AbortSignal.any([stopped.signal, timeoutSignal(LIST_TIMEOUT_MS)]);
      await listOnce(signal).catch(() => {
        // Some proxies and virus scanners allow only HTTP/1.1, and browsers open only six such connections to a server.
        // Streams that hold them all block every other request, so they close until the next list.
        // WebKit rejects with an AbortError, and forgets the timeout if nothing refers to the signal.
        if (signal.aborted && !stopped.signal.aborted) withdrawExcept(new Set());
      });
    } while (isListWanted);
    isListing = false;
  };

  const poll = async () => {
    cancelPoll();
    await list();
    if (!isEnabled || stopped.signal.aborted) return;
    const wanted = interval();
    const period = Number.isFinite(wanted) && wanted >= MIN_INTERVAL_MS ? wanted : RUN_STREAM_POLL_MS;
    cancelPoll();
    cancelPoll = scheduleOnce(() => void poll(), period);
  };

  const unsubscribe = subscribe(() => void poll());
  void poll();

  return () => {
    stopped.abort();
    unsubscribe();
    cancelPoll();
    stopRetry();
    for (const runId of [...openStreams.keys()]) drop(runId);
  };
}
