import {type Schedule, scheduleOnce} from "#shared/schedule.ts";
import {fieldOf, textOf} from "#shared/service/fields.ts";
import {isSignInLink, type SignInCallback, type SignInLink} from "./sign-in-callback.ts";

const CHANNEL = "lumora:sign-in-callback";
const ACCEPT_WITHIN_MS = 1_200;
const RESULT_WITHIN_MS = 30_000;
const ID_MAX = 64;
const MESSAGE_MAX = 500;

/** How the sign-in ended in the tab that asked for the link. */
export type RelayResult =
  {readonly ok: true} | {readonly ok: false; readonly message?: string; readonly timeout?: true};

export type RelayReply = (result: {readonly ok: boolean; readonly message?: string}) => void;

type Channel = Pick<BroadcastChannel, "postMessage" | "close" | "onmessage">;

export interface RelayOptions {
  /** None where the browser has no broadcast channels. */
  readonly openChannel?: (name: string) => Channel | undefined;
  readonly schedule?: Schedule;
}

/** An id that no other tab makes, also on a page that is not a secure context. */
export function newTabId(): string {
  const bytes = crypto.getRandomValues(new Uint8Array(16));
  return crypto.randomUUID?.() ?? Array.from(bytes, byte => byte.toString(16).padStart(2, "0")).join("");
}

const openBroadcastChannel = (name: string) =>
  "BroadcastChannel" in globalThis ? new BroadcastChannel(name) : undefined;

function linkIn(message: unknown): SignInLink | undefined {
  const value = fieldOf(message, "value");
  const callback = {requestId: textOf(value, "requestId") ?? null, code: textOf(value, "code") ?? null};
  return isSignInLink(callback) ? callback : undefined;
}

function resultIn(message: unknown): RelayResult {
  if (fieldOf(message, "ok") === true) return {ok: true};
  const text = textOf(message, "message");
  return text ? {ok: false, message: text} : {ok: false};
}

/**
 * Hands a link that was opened in this tab to the tab that asked for it. Answers whether one accepted; how that
 * tab fared comes later, to the listener.
 */
export function relaySignInCallback(
  callback: SignInCallback,
  onResult?: (result: RelayResult) => void,
  {openChannel = openBroadcastChannel, schedule = scheduleOnce}: RelayOptions = {},
): Promise<boolean> {
  const channel = isSignInLink(callback) ? openChannel(CHANNEL) : undefined;
  if (!channel) return Promise.resolve(false);
  const id = newTabId();
  const {promise, resolve} = Promise.withResolvers<boolean>();

  const end = () => {
    cancelTimer();
    channel.close();
  };
  let cancelTimer = schedule(() => {
    end();
    resolve(false);
  }, ACCEPT_WITHIN_MS);

  let isAccepted = false;
  channel.onmessage = ({data}) => {
    if (fieldOf(data, "id") !== id) return;
    const type = fieldOf(data, "type");
    if (type === "accepted" && !isAccepted) {
      isAccepted = true;
      cancelTimer();
      resolve(true);
      if (!onResult) return end();
      cancelTimer = schedule(() => {
        end();
        onResult({ok: false, timeout: true});
      }, RESULT_WITHIN_MS);
    } else if (type === "result" && isAccepted) {
      end();
      onResult?.(resultIn(data));
    }
  };
  channel.postMessage({type: "callback", id, value: callback});
  return promise;
}

/** Offers links that other tabs relay; `accept` answers whether this tab asked for the link. */
export function listenForSignInRelay(
  accept: (link: SignInLink, reply: RelayReply) => boolean,
  {openChannel = openBroadcastChannel}: RelayOptions = {},
): () => void {
  const channel = openChannel(CHANNEL);
  if (!channel) return () => undefined;

  channel.onmessage = ({data}) => {
    const id = textOf(data, "id");
    const link = linkIn(data);
    if (fieldOf(data, "type") !== "callback" || id === undefined || id.length > ID_MAX || !link) return;
    const reply: RelayReply = ({ok, message}) => {
      try {
        // This tab may have stopped listening by now, so the answer goes out on a channel of its own.
        const answering = openChannel(CHANNEL);
        answering?.postMessage({type: "result", id, ok, message: message?.slice(0, MESSAGE_MAX)});
        answering?.close();
      } catch {
        // The other tab tells its user after a while that it heard nothing.
      }
    };
    if (accept(link, reply)) channel.postMessage({type: "accepted", id});
  };
  return () => channel.close();
}
