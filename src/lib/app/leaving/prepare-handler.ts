import {
  OTHER_WINDOW_EDITS,
  type PrepareReason,
  type PrepareReplyPhase,
  type PrepareRequest,
} from "#shared/bridge/windows.ts";

export {OTHER_WINDOW_EDITS, type PrepareRequest};

export const PREPARE_SETTLE_TIMEOUT_MS = 30_000;

/** How far a window has gone in closing, reloading or changing its account. */
export interface WindDownState {
  readonly reason: PrepareReason;
  /** The project leaves the screen. A reload keeps it there until the page goes. */
  readonly released: boolean;
  readonly ready: boolean;
}

export interface PrepareHandlerOptions {
  readonly reply: (id: string, reply: PrepareReplyPhase) => unknown;
  /** Asks every pane whether the user may leave. */
  readonly guard: () => Promise<boolean>;
  /** Brings the latest shared edits to the server; false when the user had to be warned about them. */
  readonly flushEdits: () => Promise<boolean>;
  readonly onPrompt: (listener: () => void) => () => void;
  readonly cancelSwitch: () => void;
  readonly currentProject: () => string | null;
  readonly leaveHooks: () => Promise<void>;
  /** Waits for messages and files on their way. */
  readonly settle: (ms: number) => Promise<unknown>;
  readonly railLeave: (projectId: string) => void;
  /** Draws before it returns, as does `setGuardHold`. */
  readonly setWindDown: (state: WindDownState) => void;
  /** A held window takes no input. */
  readonly setGuardHold: (isHeld: boolean) => void;
}

/**
 * The window's side of the shell's preparations. First the shell asks each window whether it may go; one that may
 * holds still until all have answered. Then every window finishes its work and says so, whatever fails on the way.
 */
export function createPrepareHandler(options: PrepareHandlerOptions) {
  const {reply, setGuardHold, setWindDown} = options;
  /** The request whose questions are being asked. The shell may give it up before the user has answered. */
  let askedGuard: string | null = null;
  let heldGuard: string | null = null;
  let isWindingDown = false;

  const hold = (id: string | null) => {
    heldGuard = id;
    setGuardHold(id !== null);
  };

  const send = async (id: string, answer: PrepareReplyPhase) => {
    try {
      await reply(id, answer);
    } catch {
      // The shell has a time limit of its own.
    }
  };

  /** A step that fails must not keep the window from answering. */
  const attempt = async <T>(step: () => T | Promise<T>): Promise<T | undefined> => {
    try {
      return await step();
    } catch {
      return undefined;
    }
  };

  const guard = async (id: string) => {
    if (heldGuard !== null) hold(null);
    askedGuard = id;
    let hasAttention = false;
    const askForAttention = () => {
      if (hasAttention) return;
      hasAttention = true;
      void send(id, "attention");
    };
    const stopListening = options.onPrompt(askForAttention);
    const isAllowed = (await attempt(options.guard)) === true;
    stopListening();
    const isFlushed = isAllowed && (await attempt(options.flushEdits)) !== false;
    if (isAllowed && !isFlushed) askForAttention();
    const mayHold = isFlushed && askedGuard === id;
    if (mayHold) hold(id);
    await send(id, mayHold ? "guarded" : "cancelled");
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
      if (askedGuard === request.id) askedGuard = null;
      if (heldGuard === request.id) hold(null);
    },
    windingDown: (): boolean => isWindingDown,
    guardHeld: (): boolean => heldGuard !== null,
  };
}

export type PrepareHandler = ReturnType<typeof createPrepareHandler>;
