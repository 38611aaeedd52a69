/*
 * Carries requests, replies and a ready event between two processes over Node's IPC channel. A
 * request gets a random id and waits in `outstanding` until a matching reply, a timeout, a failed
 * send or the closing of the channel ends it. An incoming request goes to `handleRequest`, and its
 * result or an error code returns under the same id. Errors cross as short codes, which the
 * receiving end turns back into text.
 */
import {randomUUID} from "node:crypto";

const CHANNEL = "tobble-account-window-v1";
/**
 * Accepts 36 hex digits and hyphens, the length of a `randomUUID` value, without checking where
 * the hyphens stand.
 */
const MESSAGE_ID = /^[a-f0-9-]{36}$/;

/** The only errors that are passed between account processes. No other error detail crosses the channel. */
export const TEST_ERRORS = {
  sign_in: "Sign in to your regular account in the main window first.",
  sign_in_again: "Sign in to your regular account in the main window again.",
  disabled: "Test accounts are not enabled for your regular account yet.",
  needs_update: "This server needs the test-account update.",
  rate_limited: "Please wait a moment before signing in again.",
  unreachable: "Could not reach the test-account service. Try again.",
  failed: "The test-account service could not sign you in. Try again.",
  invalid: "The test-account service returned an invalid response.",
} as const;

/**
 * Used when a reply has no known code, for example because the handler threw an error outside
 * `TEST_ERRORS`.
 */
const GENERIC_ERROR =
  "The account window action could not be completed. Open the original signed-in window and try again.";

/**
 * Maps text to code for sending, while the next map goes from code to text for receiving. The
 * texts must stay distinct, or two errors would end up with one code.
 */
const ERROR_CODES = new Map<string, string>(Object.entries(TEST_ERRORS).map(([code, text]) => [text, code]));
const ERROR_TEXTS = new Map<unknown, string>(Object.entries(TEST_ERRORS));

interface AccountWindowMessage {
  readonly channel: typeof CHANNEL;
  readonly kind: "request" | "reply" | "event";
  readonly id: string;
  readonly operation?: unknown;
  readonly value?: unknown;
  readonly ok?: unknown;
  readonly errorCode?: unknown;
}

/** The other end of the channel: a `ChildProcess` in the parent, `process` in a child. */
export interface ChannelPeer {
  readonly connected: boolean;
  /**
   * Optional because `process.send` exists only in a process that was started with an IPC channel.
   */
  send?(
    message: object,
    handle: undefined,
    options: undefined,
    callback: (error: Error | null) => void,
  ): boolean;
  on(event: "message", listener: (message: unknown) => void): unknown;
  on(event: "disconnect", listener: () => void): unknown;
  off(event: "message", listener: (message: unknown) => void): unknown;
  off(event: "disconnect", listener: () => void): unknown;
}

export interface ProcessChannelOptions {
  readonly peer: ChannelPeer;
  /** Handles the peer's requests. An error is passed on only if it is one of `TEST_ERRORS`. */
  readonly handleRequest: (operation: string, value: unknown) => unknown;
  /** Called when the peer has finished starting. */
  readonly onReady?: () => void;
  readonly onClosed?: () => void;
  readonly requestTimeoutMs: number;
}

export type ProcessChannel = ReturnType<typeof openProcessChannel>;

/**
 * Checks just the channel name and the id. `kind` is compared in `receive`, which ignores a value
 * it does not know.
 */
function isMessage(message: unknown): message is AccountWindowMessage {
  if (typeof message !== "object" || message === null) return false;
  const {channel, id}: {channel?: unknown; id?: unknown} = message;
  return channel === CHANNEL && typeof id === "string" && MESSAGE_ID.test(id);
}

/** Request-response protocol over Node's IPC channel between two account processes. */
export function openProcessChannel({
  peer,
  handleRequest,
  onReady = () => {},
  onClosed = () => {},
  requestTimeoutMs,
}: ProcessChannelOptions) {
  // Both callbacks end in `finish`, which removes the entry, so a request is settled through this
  // map at most once.
  const outstanding = new Map<string, {settle: (reply: AccountWindowMessage) => void; close: () => void}>();
  let open = true;

  function send(message: Omit<AccountWindowMessage, "channel">): Promise<void> {
    return new Promise((resolve, reject) => {
      // A throw inside the promise executor becomes a rejection, so callers have one way of
      // failing to handle.
      if (!open || !peer.send || !peer.connected)
        throw new Error("The original Lumora window is no longer connected.");
      const unreachable = () => reject(new Error("The account window could not be reached."));
      try {
        // Resolves once the message has been sent, which does not mean that the peer has handled
        // it. The call can also throw directly, and the catch turns that into the same rejection.
        peer.send({...message, channel: CHANNEL}, undefined, undefined, error =>
          error ? unreachable() : resolve(),
        );
      } catch {
        unreachable();
      }
    });
  }

  async function reply(id: string, operation: string, value: unknown): Promise<void> {
    try {
      // The `try` covers the handler as well as the sending, so a result that cannot be sent leads
      // to a failure reply.
      await send({kind: "reply", id, ok: true, value: await handleRequest(operation, value)});
    } catch (error) {
      // An error is recognised by its exact message: the text of `rate_limited` travels as that
      // code, while any other error leaves the code undefined.
      const errorCode = error instanceof Error ? ERROR_CODES.get(error.message) : undefined;
      await send({kind: "reply", id, ok: false, errorCode}).catch(() => {
        // The peer has exited, so nothing is waiting for the response.
      });
    }
  }

  function receive(message: unknown): void {
    if (!isMessage(message)) return;
    // A reply that comes after the timeout finds no entry and is dropped.
    if (message.kind === "reply") outstanding.get(message.id)?.settle(message);
    else if (message.kind === "event" && message.operation === "ready") onReady();
    else if (message.kind === "request" && typeof message.operation === "string")
      void reply(message.id, message.operation, message.value);
  }

  function close(): void {
    // A local `close` and a disconnect can both lead here; this keeps `onClosed` to one call.
    if (!open) return;
    // Set first, so a request started from one of the callbacks below is refused.
    open = false;
    peer.off("message", receive);
    peer.off("disconnect", close);
    // Works on a copy, because closing a request deletes it from the map.
    for (const request of [...outstanding.values()]) request.close();
    onClosed();
  }

  peer.on("message", receive);
  peer.on("disconnect", close);

  return {
    isConnected: () => open && peer.connected,

    request(operation: string, value?: unknown): Promise<unknown> {
      return new Promise((resolve, reject) => {
        const id = randomUUID();
        // The single way out of a request: it stops the timer and removes the entry before
        // settling the promise.
        const finish = (outcome: () => void) => {
          clearTimeout(timer);
          outstanding.delete(id);
          outcome();
        };
        const fail = (text: string) => finish(() => reject(new Error(text)));
        const timer = setTimeout(() => fail("The account window did not respond."), requestTimeoutMs);
        outstanding.set(id, {
          settle: reply =>
            reply.ok === true
              ? finish(() => resolve(reply.value))
              : fail(ERROR_TEXTS.get(reply.errorCode) ?? GENERIC_ERROR),
          close: () => fail("The account window closed."),
        });
        // A failed send ends the request at once instead of leaving it to the timeout.
        send({kind: "request", id, operation, value}).catch(error => finish(() => reject(error)));
      });
    },

    // Nothing replies to this event; it has an id because `isMessage` requires one.
    announceReady: () => send({kind: "event", id: randomUUID(), operation: "ready"}),
    close,
  };
}
