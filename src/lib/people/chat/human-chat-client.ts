/*
 * Keeps one account's conversations in a store and synchronises them over a socket and HTTP.
 * Socket state events replace the channel list and socket message events merge single messages,
 * while history pages, sends and read marks go over HTTP with the session's token. Changes to a
 * single conversation pass through `change`, which also lets the read marks re-evaluate their
 * position. The functions share `session`, `active`, `isReading` and `openedKey` through the
 * closure. The active channel may be set before the connection exists: its page is requested once
 * a state event lists it.
 */
import type {Socket} from "socket.io-client";
import * as z from "zod/mini";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {api, errorText, REQUEST_TIMEOUT_MS} from "#src/lib/service/api.ts";
import {openEventSocket} from "#src/lib/service/event-socket.ts";
import {createStore} from "#src/lib/state/store.ts";
import {createChatNotices} from "./chat-notices.ts";
import {
  channelKey,
  chatEventSchema,
  emptyChatChannelState,
  findChannel,
  type HumanChatChannel,
  type HumanChatChannelRef,
  type HumanChatChannelState,
  type HumanChatEvent,
  type HumanChatSend,
  type HumanChatState,
  humanChatPageSchema,
  humanChatPath,
  humanChatStateSchema,
  readMarkSchema,
  sentMessageSchema,
  withConfirmed,
  withPage,
} from "./chat-records.ts";
import {createReadMarks} from "./read-marks.ts";

const PAGE_SIZE = 50;
const READ_FAILED = "Read status could not be saved. It will retry when you return.";
const NO_CONVERSATION = emptyChatChannelState();

export interface HumanChatClientState {
  readonly channels: readonly HumanChatChannel[];
  /** True from the first channel list after a connect until the connection is lost. */
  readonly connected: boolean;
  /** By channel key. */
  readonly conversations: ReadonlyMap<string, HumanChatChannelState>;
  readonly readError: string;
}

export const conversationOf = ({conversations}: HumanChatClientState, channel: HumanChatChannelRef | null) =>
  (channel && conversations.get(channelKey(channel))) ?? NO_CONVERSATION;

/** One account's chats: the `/human-chat` socket, history pages, optimistic sends and read marks. */
export function createHumanChatClient(userId: string) {
  const store = createStore<HumanChatClientState>({
    channels: [],
    connected: false,
    conversations: new Map(),
    readError: "",
  });
  const notices = createChatNotices();
  /** The page request in flight, by channel key. */
  const loads = new Map<string, AbortController>();
  /** The highest sequence received, by channel key. Only newer messages raise notices. */
  const lastSeen = new Map<string, number>();
  // Kept after the connection is lost, so that `reconnect` can reuse the socket and requests still
  // have a token.
  let session: {readonly token: string; readonly socket: Socket} | undefined;
  let active: HumanChatChannelRef | null = null;
  let isReading = false;
  /** The key of the active channel once its newest page has been requested on this connection. */
  let openedKey: string | undefined;

  const requestOptions = () => ({token: session?.token, timeoutMs: REQUEST_TIMEOUT_MS});
  const isListed = (channel: HumanChatChannelRef) => findChannel(store.get().channels, channel) !== undefined;

  const readMarks = createReadMarks({
    // Null holds back the read mark while the user is not reading, the list is not connected, or
    // the newest page is absent or being reloaded. Loading an older page does not hold it back,
    // because that leaves the end of the conversation as it is. With messages ending at sequence
    // 42, the mark goes through 42.
    position() {
      const {loaded, loading, messages} = conversationOf(store.get(), active);
      const last = messages.at(-1);
      const isDue = isReading && store.get().connected && loaded && !loading;
      return active && last && isDue ? {channel: active, through: last.sequence} : null;
    },
    async save({channel, through}) {
      const options = {...requestOptions(), method: "POST", body: {through}, schema: readMarkSchema};
      // A reply without a recorded sequence counts as confirming the requested one.
      return (await api(`${humanChatPath(channel)}/read`, options)).lastReadSequence ?? through;
    },
    onSettled: saved => store.patch({readError: saved ? "" : READ_FAILED}),
  });

  function change(
    channel: HumanChatChannelRef,
    update: (state: HumanChatChannelState) => Partial<HumanChatChannelState>,
  ): void {
    // A channel without an entry starts from the empty state, so the first change creates its
    // conversation. Fields that `update` leaves out keep their values.
    const current = conversationOf(store.get(), channel);
    const next = {...current, ...update(current)};
    // The map is copied because the store's state is read-only to its readers, who can then detect
    // the change by identity.
    store.patch({conversations: new Map(store.get().conversations).set(channelKey(channel), next)});
    readMarks.update();
  }

  /** Loads the active channel when it is opened and after every reconnect. */
  function syncActiveChannel(): void {
    // Undefined while disconnected or unlisted. This resets `openedKey` on a lost connection, so
    // the next channel list sees a different key and loads the page again. Repeated calls with an
    // unchanged key load nothing.
    const channel = store.get().connected && active && isListed(active) ? active : undefined;
    const key = channel && channelKey(channel);
    if (key !== openedKey) {
      openedKey = key;
      store.patch({readError: ""});
      if (channel) {
        notices.dismissToast(channelKey(channel));
        void load(channel);
      }
    }
    // Also needed when the channel was opened earlier and the user only now starts reading it.
    if (active && isReading) notices.dismissToast(channelKey(active));
    readMarks.update();
  }

  /** Drops channels that left the list, except for their pending messages: those exist nowhere else. */
  function setChannels(channels: readonly HumanChatChannel[], connected: boolean): void {
    // An empty list with `connected` false is how closing the connection clears everything but
    // unsent messages.
    const keys = new Set(channels.map(channelKey));
    const conversations = new Map<string, HumanChatChannelState>();
    for (const [key, state] of store.get().conversations) {
      if (keys.has(key)) conversations.set(key, state);
      else if (state.pending.length > 0) conversations.set(key, {...NO_CONVERSATION, pending: state.pending});
    }
    // A late page would otherwise recreate the conversation of a channel that is gone. Finished
    // requests stay in `loads`, where aborting them has no effect.
    for (const [key, request] of loads) if (!keys.has(key)) request.abort();
    store.patch({channels, connected, conversations});
    notices.retain(keys);
    syncActiveChannel();
  }

  function onState({channels}: HumanChatState): void {
    // Must be read before `setChannels` sets `connected`. The first list after a connect gives the
    // baseline for notices: if a channel's last message is 40, message 40 raises none and 41 does.
    // Later lists leave the baseline alone, since they may arrive before the event of the message
    // they already contain.
    const isFirst = !store.get().connected;
    for (const channel of channels) {
      // Comes before `setChannels`, which updates the read marks and would otherwise schedule one
      // for a position that the service already has.
      readMarks.acknowledge(channel, channel.lastReadSequence);
      if (isFirst) lastSeen.set(channelKey(channel), channel.lastMessage?.sequence ?? 0);
    }
    setChannels(channels, true);
  }

  function onMessage(event: HumanChatEvent): void {
    const {channel, message} = event;
    const key = channelKey(channel);
    // Merging comes before the sequence check, because an old or repeated message may still have
    // to be merged into the conversation even though it raises no notice.
    change(channel, state => withConfirmed(state, [message], userId));
    if (message.sequence <= (lastSeen.get(key) ?? 0)) return;
    lastSeen.set(key, message.sequence);
    if (store.get().connected && message.author.id !== userId)
      notices.notify(event, isReading && active !== null && channelKey(active) === key);
  }

  /** Loads the newest page, or with `older` the page before the oldest loaded message. */
  async function load(channel: HumanChatChannelRef, older = false): Promise<void> {
    const {
      loaded,
      hasMore,
      loading,
      loadingOlder,
      messages: [oldest],
    } = conversationOf(store.get(), channel);
    // An older page needs a loaded newest page to continue from, and gives way to any load in
    // progress. A newest page has no such condition and replaces the request in flight.
    if (older && (!loaded || !hasMore || loading || loadingOlder)) return;
    const request = new AbortController();
    const {signal} = request;
    loads.get(channelKey(channel))?.abort();
    loads.set(channelKey(channel), request);
    // Both flags are set, because a replaced request writes nothing after its abort and would
    // leave its own flag on.
    change(channel, () => ({loading: !older, loadingOlder: older, error: ""}));
    try {
      // If the oldest loaded message has sequence 120, the query gets `&before=120`.
      const cursor = older && oldest ? `&before=${oldest.sequence}` : "";
      const path = `${humanChatPath(channel)}/messages?limit=${PAGE_SIZE}${cursor}`;
      const page = await api(path, {...requestOptions(), signal, schema: humanChatPageSchema});
      // The abort may come after the response has arrived. Throwing here keeps an outdated page
      // out of the conversation, and the handler below ignores aborted requests.
      signal.throwIfAborted();
      change(channel, state => withPage(state, page, older, userId));
    } catch (error) {
      // Without its newest page, a conversation may lack messages, which must not be marked as read.
      if (!signal.aborted)
        change(channel, state => ({
          loaded: state.loaded && older,
          loading: false,
          loadingOlder: false,
          error: errorText(error),
        }));
    }
  }

  /** A retry passes the failed entry's `requestId`. */
  async function send(
    channel: HumanChatChannelRef,
    content: string,
    requestId: string = crypto.randomUUID(),
  ): Promise<void> {
    // Without the entry for this `requestId`, so a retry replaces its failed entry instead of
    // adding a second one.
    const others = ({pending}: HumanChatChannelState) =>
      pending.filter(entry => entry.requestId !== requestId);
    const body: HumanChatSend = {content, requestId};
    // Shown before the request starts. A failure does not reject the promise but turns this entry
    // into a failed one.
    change(channel, state => ({pending: [...others(state), {...body, status: "sending"}]}));
    try {
      const options = {...requestOptions(), method: "POST", body, schema: sentMessageSchema};
      const {message} = await api(`${humanChatPath(channel)}/messages`, options);
      // The channel may have left the list during the request. Then only the pending entry is
      // removed, and no message is stored for it.
      change(channel, state => ({
        ...withConfirmed(state, isListed(channel) ? [message] : [], userId),
        pending: others(state),
      }));
    } catch (error) {
      // The socket may have confirmed the message already; then there is no entry left to fail.
      change(channel, ({pending}) => ({
        pending: pending.map(entry =>
          entry.requestId === requestId ? {...entry, status: "failed", error: errorText(error)} : entry,
        ),
      }));
    }
  }

  return {
    store,
    notices,
    load,
    send,
    reconnect: (): void => void session?.socket.connect(),

    /** `reading`: the user is looking at the end of the channel. */
    setActive(channel: HumanChatChannelRef | null, reading: boolean): void {
      // Both values must be set before the sync, which reads them directly and through `position`.
      active = channel;
      isReading = reading;
      syncActiveChannel();
    },

    /** Returns a function that disconnects. */
    connect(token: string): () => void {
      const socket = openEventSocket(`${serverUrl}/human-chat`, {auth: {token}, transports: ["websocket"]});
      // Set before any event can arrive, since the first state event may start a load that needs
      // the token.
      session = {token, socket};
      for (const event of ["disconnect", "connect_error"])
        socket.on(event, () => {
          // Channels and conversations stay in the store during an outage; only `connected`
          // changes.
          store.patch({connected: false});
          syncActiveChannel();
        });
      socket.on("human-chat:state", (payload: unknown) => {
        // A payload that does not match the schema is dropped, leaving the state as it was.
        const {data} = z.safeParse(humanChatStateSchema, payload);
        if (data) onState(data);
      });
      socket.on("human-chat:message", (payload: unknown) => {
        const {data} = z.safeParse(chatEventSchema, payload);
        if (data) onMessage(data);
      });
      // A disconnect requested by the client stops socket.io from reconnecting by itself, so only
      // an explicit `reconnect` opens this socket again.
      const close = () => {
        socket.disconnect();
        setChannels([], false);
      };
      socket.on("human-chat:unavailable", close);
      return () => {
        // Listeners go first, so that the disconnect does not run the handler above; `close`
        // updates the store itself.
        socket.removeAllListeners();
        close();
      };
    },
  };
}
