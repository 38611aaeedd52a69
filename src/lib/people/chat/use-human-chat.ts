/*
 * Binds a chat client to React and merges simulated channels into what the interface sees.
 * `useHumanChat` creates the client, connects it and passes on the active channel in effects, then
 * flattens its two stores into one object. `useHumanChatWithDemo` wraps that and routes each send
 * or load by the channel's owner.
 */
import {useEffect, useMemo} from "react";
import type {AccountSession} from "#shared/service/records.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {useDemoPlayerChats} from "../demo-players/use-demo-player-chats.ts";
import type {ChatNoticesState} from "./chat-notices.ts";
import type {HumanChatChannel, HumanChatChannelRef, HumanChatChannelState} from "./chat-records.ts";
import {conversationOf, createHumanChatClient} from "./human-chat-client.ts";
import {pageAttended} from "./page-attention.ts";

export interface HumanChatController extends ChatNoticesState {
  readonly channels: readonly HumanChatChannel[];
  readonly connected: boolean;
  /** The active channel's. */
  readonly conversation: HumanChatChannelState;
  readonly readError: string;
  readonly setMuted: (muted: boolean) => void;
  readonly dismissToast: (key: string) => void;
  readonly send: (channel: HumanChatChannelRef, content: string, requestId?: string) => Promise<void>;
  readonly load: (channel: HumanChatChannelRef, older?: boolean) => Promise<void>;
  readonly reconnect: () => void;
}

/** `readEligible`: the user can see the end of the active conversation. */
function useHumanChat(
  {user, token}: AccountSession,
  active: HumanChatChannelRef | null,
  readEligible: boolean,
): HumanChatController {
  // Depends on the user alone: a new token reconnects the same client, whose pending messages
  // survive.
  const client = useMemo(() => createHumanChatClient(user.id), [user.id]);
  const {notices, send, load, reconnect} = client;
  // Losing window focus ends reading even if the end of the conversation is still on screen.
  const isReading = useStore(pageAttended, attended => attended && readEligible);
  // `connect` returns its disconnect function, which React runs as cleanup before a new token's
  // connection and on unmount.
  useEffect(() => client.connect(token), [client, token]);
  useEffect(() => client.setActive(active, isReading), [client, active, isReading]);

  const state = useStore(client.store);
  return {
    ...useStore(notices.store),
    channels: state.channels,
    connected: state.connected,
    conversation: conversationOf(state, active),
    readError: state.readError,
    setMuted: notices.setMuted,
    dismissToast: notices.dismissToast,
    send,
    load,
    reconnect,
  };
}

export interface HumanChatWithDemo extends HumanChatController {
  /** The names of the demo players who are typing in the active channel. */
  readonly typing: readonly string[];
}

/** The account's real channels, followed by one simulated channel per demo player. */
export function useHumanChatWithDemo(
  account: AccountSession,
  active: HumanChatChannelRef | null,
  readEligible: boolean,
): HumanChatWithDemo {
  const demo = useDemoPlayerChats(account, active, readEligible);
  // While a demo channel is active, the real client gets null, so it loads no page and sends no
  // read mark for it.
  const chat = useHumanChat(account, demo.active ? null : active, readEligible);
  // Order matters: the demo values must come after `chat` to override its connection state and
  // conversation.
  return {
    ...chat,
    ...(demo.active && {connected: true, conversation: demo.conversation, readError: ""}),
    channels: [...chat.channels, ...demo.channels],
    typing: demo.typing,
    // Demo sends take no `requestId`, as that only serves retries of real messages.
    send: async (channel, content, requestId) =>
      demo.owns(channel) ? demo.send(channel, content) : chat.send(channel, content, requestId),
    // Demo channels have no history to request, so loading one resolves at once.
    load: async (channel, older) => (demo.owns(channel) ? undefined : chat.load(channel, older)),
  };
}
