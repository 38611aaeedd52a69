import {type Schedule, scheduleOnce} from "#shared/schedule.ts";
import {createAccessGatedReconnect} from "./access-gated-reconnect.ts";
import type {CheckAccess} from "./room-access.ts";

const HANDSHAKE_TIMEOUT_MS = 10_000;

/** What the gate needs of the collaboration provider. */
export interface GatedProvider {
  readonly isAuthenticated: boolean;
  /** Opens the transport and keeps reopening it until disconnected. */
  connect(): Promise<unknown>;
  disconnect(): unknown;
  sendToken(): Promise<unknown>;
  startSync(): void;
}

export interface CollaborationGateOptions {
  readonly provider: GatedProvider;
  readonly checkAccess: CheckAccess;
  readonly onDenied: () => void;
  /** The document is disconnected and awaiting a retry. */
  readonly onPending: () => void;
  readonly schedule?: Schedule;
  readonly random?: () => number;
  readonly handshakeTimeout?: number;
}

/**
 * Guards the collaboration provider's connection: every retry follows an access check, and a handshake that never
 * authenticates times out.
 */
export function createCollaborationGate({
  provider,
  checkAccess,
  onDenied,
  onPending,
  schedule = scheduleOnce,
  random = Math.random,
  handshakeTimeout = HANDSHAKE_TIMEOUT_MS,
}: CollaborationGateOptions) {
  /** Waiting for an access check. */
  let isPending = false;
  /** The gate closed the transport, so authenticating needs a new one. */
  let mustReopen = false;
  /** Disposed or permanently refused. */
  let isStopped = false;
  /** Incremented on every state transition, to discard stale async work. */
  let generation = 0;
  let stopHandshake = () => {};

  const nextGeneration = () => {
    generation++;
    stopHandshake();
  };

  const wait = () => {
    if (isStopped) return;
    nextGeneration();
    isPending = true;
    onPending();
    reconnect.request();
  };

  const armHandshake = () => {
    stopHandshake();
    stopHandshake = schedule(() => {
      if (isStopped) return;
      mustReopen = true;
      provider.disconnect();
      wait();
    }, handshakeTimeout);
  };

  /** Runs a connection step and ignores its failure if it has become stale. */
  const attempt = async (step: () => Promise<unknown>) => {
    const started = generation;
    const isCurrent = () => !isStopped && generation === started;
    try {
      await step();
    } catch {
      if (isCurrent()) wait();
      return false;
    }
    return isCurrent();
  };

  const reconnect = createAccessGatedReconnect({
    socket: {
      get active() {
        return !isPending;
      },
      get connected() {
        return !isPending && provider.isAuthenticated;
      },
      async connect() {
        isPending = false;
        armHandshake();
        if (mustReopen) await attempt(() => provider.connect());
        else if (await attempt(() => provider.sendToken())) provider.startSync();
      },
      disconnect() {
        isStopped = true;
        nextGeneration();
        provider.disconnect();
      },
    },
    checkAccess,
    onDenied,
    schedule,
    random,
  });

  return {
    request: reconnect.request,

    opened(): void {
      if (isStopped) return;
      nextGeneration();
      isPending = false;
      mustReopen = false;
      armHandshake();
    },

    /** Returns false for a late event from a transport that the gate has already closed. */
    authenticated(): boolean {
      if (isStopped || mustReopen) return false;
      nextGeneration();
      isPending = false;
      reconnect.connected();
      return true;
    },

    authenticationFailed: wait,
    closed: wait,

    dispose(): void {
      isStopped = true;
      nextGeneration();
      reconnect.dispose();
    },
  };
}
