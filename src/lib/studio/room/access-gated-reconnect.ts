import {type Schedule, scheduleOnce} from "#shared/schedule.ts";
import {untilAborted} from "#shared/until-aborted.ts";
import type {AccessVerdict, CheckAccess} from "./room-access.ts";

const INITIAL_BACKOFF_MS = 1_000;
const MAX_BACKOFF_MS = 30_000;
const MAX_DOUBLINGS = 5;
const CHECK_TIMEOUT_MS = 10_000;

export interface GatedSocket {
  /** The socket is connecting or reconnecting on its own. */
  readonly active: boolean;
  readonly connected: boolean;
  connect(): unknown;
  disconnect(): unknown;
}

export interface AccessGatedReconnectOptions {
  readonly socket: GatedSocket;
  readonly checkAccess: CheckAccess;
  readonly onDenied: () => void;
  readonly schedule?: Schedule;
  readonly random?: () => number;
}

/**
 * Reconnects a socket that will not retry on its own, once an access check has passed. Uses exponential backoff with
 * jitter, capped at 30 s; a refusal is final.
 */
export function createAccessGatedReconnect({
  socket,
  checkAccess,
  onDenied,
  schedule = scheduleOnce,
  random = Math.random,
}: AccessGatedReconnectOptions) {
  /** Disposed or permanently refused. */
  let isStopped = false;
  let attempts = 0;
  /** Incremented on connect and dispose, to discard stale checks. */
  let generation = 0;
  let cancelWait: (() => void) | undefined;
  let check: AbortController | undefined;

  const mayReconnect = () => !isStopped && !socket.active && !socket.connected;

  const cancelPending = () => {
    generation++;
    cancelWait?.();
    cancelWait = undefined;
    check?.abort();
    check = undefined;
  };

  const checkWithTimeout = async (running: AbortController): Promise<AccessVerdict> => {
    const cancelTimeout = schedule(() => running.abort(), CHECK_TIMEOUT_MS);
    try {
      return await untilAborted(checkAccess(running.signal), running.signal);
    } catch {
      return "unavailable";
    } finally {
      cancelTimeout();
    }
  };

  const request = () => {
    if (!mayReconnect() || cancelWait || check) return;
    const backoff = Math.min(MAX_BACKOFF_MS, INITIAL_BACKOFF_MS * 2 ** Math.min(attempts, MAX_DOUBLINGS));
    cancelWait = schedule(
      () => {
        cancelWait = undefined;
        void checkAndConnect();
      },
      Math.round(backoff * (0.8 + 0.2 * random())),
    );
  };

  const checkAndConnect = async () => {
    if (!mayReconnect()) return;
    const started = generation;
    const running = new AbortController();
    check = running;
    const verdict = await checkWithTimeout(running);
    if (check === running) check = undefined;
    if (isStopped || generation !== started) return;
    if (verdict === "invalid" || verdict === "denied") {
      isStopped = true;
      cancelPending();
      socket.disconnect();
      if (verdict === "denied") onDenied();
      return;
    }
    if (!mayReconnect()) return;
    attempts++;
    if (verdict === "valid") socket.connect();
    else request();
  };

  return {
    /** Schedules a reconnect. Never shortens a pending backoff. */
    request,
    connected(): void {
      attempts = 0;
      cancelPending();
    },
    dispose(): void {
      isStopped = true;
      cancelPending();
    },
  };
}
