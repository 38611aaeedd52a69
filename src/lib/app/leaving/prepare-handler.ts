import type {PrepareReason, PrepareReplyPhase, PrepareRequest} from "#shared/bridge/windows.ts";

export type {PrepareRequest};

export const PREPARE_SETTLE_TIMEOUT_MS = 30_000;

/** Progress of a window that is closing, reloading or switching accounts. */
export interface WindDownState {
  readonly reason: PrepareReason;
  /** The project is unmounted. A reload keeps it on screen until the page unloads. */
  readonly released: boolean;
  readonly ready: boolean;
}

export interface PrepareHandlerOptions {
  readonly reply: (id: string, reply: PrepareReplyPhase) => unknown;
  /** Runs the leave guards of every pane. */
  readonly guard: () => Promise<boolean>;
  /** The leave that the user already started, during which the guards refuse. Resolves to whether the user left. */
  readonly currentLeave: () => Promise<boolean> | undefined;
  /** Syncs pending shared edits; resolves to false when the user had to be warned instead. */
  readonly flushEdits: () => Promise<boolean>;
  readonly onPrompt: (listener: () => void) => () => void;
  readonly cancelSwitch: () => void;
  readonly currentProject: () => string | null;
  readonly leaveHooks: () => Promise<void>;
  /** Waits for in-flight message sends and uploads. */
  readonly settle: (ms: number) => Promise<unknown>;
  readonly railLeave: (projectId: string) => void;
  /** Must render synchronously, like `setGuardHold`. */
  readonly setWindDown: (state: WindDownState) => void;
  /** A held window is inert. */
  readonly setGuardHold: (isHeld: boolean) => void;
}

/**
 * The renderer's side of the two-phase prepare protocol. In the guard phase each window reports whether it may go and,
 * if so, stays inert until all have replied. In the finish phase each window completes its work and replies, even if
 * steps fail.
 */
export function createPrepareHandler(options: PrepareHandlerOptions) {
  const {reply, setGuardHold, setWindDown} = options;
  /** The request whose guards are running. The shell may cancel it while a prompt is open. */
  let pendingGuard: string | null = null;
  let heldGuard: string | null = null;
  let isWindingDown = false;

  const hold = (id: string | null) => {
    heldGuard = id;
    setGuardHold(id !== null);
  };

  const send = async (id: string, phase: PrepareReplyPhase) => {
    try {
      await reply(id, phase);
    } catch {
      // The shell times out on a missing reply.
    }
  };

  /** A failing step must not prevent the reply. */
  const attempt = async <T>(step: () => T | Promise<T>): Promise<T | undefined> => {
    try {
      return await step();
    } catch {
      return undefined;
    }
  };

  const guard = async (id: string) => {
    if (heldGuard !== null) hold(null);
    pendingGuard = id;
    const earlierLeave = options.currentLeave();
    let hasAttention = false;
    const requestAttention = () => {
      if (hasAttention) return;
      hasAttention = true;
      void send(id, "attention");
    };
    const stopListening = options.onPrompt(requestAttention);
    const isAllowed = (await attempt(options.guard)) === true;
    stopListening();
    const isFlushed = isAllowed && (await attempt(options.flushEdits)) !== false;
    if (isAllowed && !isFlushed) requestAttention();
    const mayHold = isFlushed && pendingGuard === id;
    if (mayHold) hold(id);
    await send(id, mayHold ? "guarded" : "cancelled");
    if (await earlierLeave) await send(id, "retry");
  };

  const finish = async ({id, reason}: PrepareRequest) => {
    const released = reason !== "reload";
    await attempt(options.cancelSwitch);
    const projectId = await attempt(options.currentProject);
    await attempt(options.leaveHooks);
    await attempt(() => setWindDown({reason, released, ready: false}));
    await send(id, "released");
    await attempt(() => options.settle(PREPARE_SETTLE_TIMEOUT_MS));
    if (projectId) await attempt(() => options.railLeave(projectId));
    isWindingDown = true;
    await attempt(() => setWindDown({reason, released, ready: true}));
    if (heldGuard !== null) await attempt(() => hold(null));
    await send(id, "ready");
  };

  return {
    async handle(request: PrepareRequest): Promise<void> {
      if (request.phase === "guard") return guard(request.id);
      if (request.phase !== "cancelled") return finish(request);
      if (pendingGuard === request.id) pendingGuard = null;
      if (heldGuard === request.id) hold(null);
    },
    windingDown: (): boolean => isWindingDown,
    guardHeld: (): boolean => heldGuard !== null,
  };
}

/** @public */
export type PrepareHandler = ReturnType<typeof createPrepareHandler>;
