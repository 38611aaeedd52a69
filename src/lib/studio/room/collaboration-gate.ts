import {type Schedule, scheduleOnce} from "#src/lib/schedule.ts";
import {createAccessGatedReconnect} from "./access-gated-reconnect.ts";
import type {CheckAccess} from "./room-access.ts";

const HANDSHAKE_TIMEOUT_MS = 10_000;

/** What the gate needs of the collaboration provider. */
export interface GatedProvider {
  readonly isAuthenticated: boolean;
  /** Opens the transport, and again after each loss until it is told to close. */
  connect(): Promise<unknown>;
  disconnect(): unknown;
  sendToken(): Promise<unknown>;
  startSync(): void;
}

export interface CollaborationGateOptions {
  readonly provider: GatedProvider;
  readonly checkAccess: CheckAccess;
  readonly onDenied: () => void;
  /** The document is cut off from the server until further notice. */
  readonly onPending: () => void;
  readonly schedule?: Schedule;
  readonly random?: () => number;
  readonly handshakeTimeout?: number;
}

/**
 * Keeps the shared document's connection honest: each new attempt follows an access check, and a server that takes
 * the connection without ever letting it in is left after a while.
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
  /** The gate itself closed the transport, so only a new one can let the document in. */
  let mustReopen = false;
  /** Disposed, or refused for good. */
  let isOver = false;
  /** Moves with every turn of the connection; work that finds it moved counts for nothing. */
  let generation = 0;
  let stopHandshake = () => {};

  const turn = () => {
    generation++;
    stopHandshake();
  };

  const wait = () => {
    if (isOver) return;
    turn();
    isPending = true;
    onPending();
    reconnect.request();
  };

  const armHandshake = () => {
    stopHandshake();
    stopHandshake = schedule(() => {
      if (isOver) return;
      mustReopen = true;
      provider.disconnect();
      wait();
    }, handshakeTimeout);
  };

  /** Runs a step of connecting; its failure counts only while nothing else has happened. */
  const attempt = async (step: () => Promise<unknown>) => {
    const begun = generation;
    const isCurrent = () => !isOver && generation === begun;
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
        isOver = true;
        turn();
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

    /** The transport has opened. */
    opened(): void {
      if (isOver) return;
      turn();
      isPending = false;
      mustReopen = false;
      armHandshake();
    },

    /** The server let the document in. False for a word that comes after the gate gave the transport up. */
    authenticated(): boolean {
      if (isOver || mustReopen) return false;
      turn();
      isPending = false;
      reconnect.connected();
      return true;
    },

    authenticationFailed: wait,
    closed: wait,

    dispose(): void {
      isOver = true;
      turn();
      reconnect.dispose();
    },
  };
}

export type CollaborationGate = ReturnType<typeof createCollaborationGate>;
