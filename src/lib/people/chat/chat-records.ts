import * as z from "zod/mini";
import {
  booleanOrFalse,
  epochMs,
  id,
  lenient,
  lenientList,
  lenientNumber,
  numberOrZero,
  numeric,
  stringOrEmpty,
  withFallback,
} from "#shared/service/lenient.ts";
import {apiPath} from "#src/lib/service/api.ts";
import {personSchema} from "../person.ts";

export const HUMAN_CHAT_MAX_CHARS = 2000;

/** A project's channel has the project's id, and a direct conversation the friend's. */
export const channelRefSchema = z.object({kind: z.enum(["project", "friend"]), id});
export type HumanChatChannelRef = Readonly<z.infer<typeof channelRefSchema>>;

const messageSchema = z.object({
  id,
  /** Increases within a channel. */
  sequence: numeric,
  requestId: stringOrEmpty,
  author: personSchema,
  content: stringOrEmpty,
  /** Epoch milliseconds, or NaN if unknown. */
  createdAt: withFallback(epochMs, Number.NaN),
});
export type HumanChatMessage = Readonly<z.infer<typeof messageSchema>>;

const channelSchema = z.object({
  ...personSchema.shape,
  ...channelRefSchema.shape,
  lastReadSequence: numberOrZero,
  lastMessage: lenient(messageSchema),
  unread: numberOrZero,
});
export type HumanChatChannel = Readonly<z.infer<typeof channelSchema>>;

export const humanChatStateSchema = z.object({channels: lenientList(channelSchema)});
export type HumanChatState = Readonly<z.infer<typeof humanChatStateSchema>>;

export const chatEventSchema = z.object({channel: channelRefSchema, message: messageSchema});
export type HumanChatEvent = Readonly<z.infer<typeof chatEventSchema>>;

export const humanChatPageSchema = z.object({
  messages: lenientList(messageSchema),
  hasMore: booleanOrFalse,
});
type HumanChatPage = Readonly<z.infer<typeof humanChatPageSchema>>;

export const sentMessageSchema = z.object({message: messageSchema});
export const readMarkSchema = z.object({lastReadSequence: lenientNumber});

export interface HumanChatSend {
  readonly content: string;
  /** The same across retries, which lets the service deduplicate the message. */
  readonly requestId: string;
}

/** One of the user's messages that the service has not confirmed. */
export interface HumanChatPendingMessage extends HumanChatSend {
  readonly status: "sending" | "failed";
  readonly error?: string;
}

export interface HumanChatChannelState {
  /** Ordered by sequence. */
  readonly messages: readonly HumanChatMessage[];
  readonly pending: readonly HumanChatPendingMessage[];
  readonly loaded: boolean;
  readonly loading: boolean;
  readonly loadingOlder: boolean;
  readonly hasMore: boolean;
  readonly error: string;
}

export const emptyChatChannelState = (): HumanChatChannelState => ({
  messages: [],
  pending: [],
  loaded: false,
  loading: false,
  loadingOlder: false,
  hasMore: false,
  error: "",
});

export const channelKey = ({kind, id}: HumanChatChannelRef): string => `${kind}:${id}`;

export const findChannel = (channels: readonly HumanChatChannel[], ref: HumanChatChannelRef | null) =>
  ref ? channels.find(({kind, id}) => kind === ref.kind && id === ref.id) : undefined;

export const humanChatPath = ({kind, id}: HumanChatChannelRef): string =>
  kind === "project" ? apiPath`/human-chat/projects/${id}` : apiPath`/human-chat/friends/${id}`;

/** The union by id, ordered by sequence. The second list's copy of a message wins. */
export function mergeChatMessages(
  first: readonly HumanChatMessage[],
  second: readonly HumanChatMessage[],
): HumanChatMessage[] {
  const byId = new Map([...first, ...second].map(message => [message.id, message]));
  return [...byId.values()].sort((a, b) => a.sequence - b.sequence);
}

/** Adds confirmed messages and removes the pending entries that they confirm. */
export function withConfirmed(
  state: HumanChatChannelState,
  messages: readonly HumanChatMessage[],
  userId: string,
): HumanChatChannelState {
  const confirmed = new Set(messages.filter(({author}) => author.id === userId).map(own => own.requestId));
  return {
    ...state,
    messages: mergeChatMessages(state.messages, messages),
    pending: state.pending.filter(({requestId}) => !confirmed.has(requestId)),
  };
}

/** Adds a loaded page. The newest page replaces older messages, which might not be contiguous with it. */
export function withPage(
  state: HumanChatChannelState,
  page: HumanChatPage,
  older: boolean,
  userId: string,
): HumanChatChannelState {
  const keptAfter = (!older && page.messages.at(-1)?.sequence) || Number.NEGATIVE_INFINITY;
  const messages = state.messages.filter(({sequence}) => sequence > keptAfter);
  return {
    ...withConfirmed({...state, messages}, page.messages, userId),
    loaded: true,
    loading: false,
    loadingOlder: false,
    hasMore: page.hasMore,
  };
}
