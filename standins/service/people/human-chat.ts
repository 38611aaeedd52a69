/*
 * Stores the conversations of projects and friends, serves them over HTTP and pushes changes to
 * connected sockets. The routes check access, resolve the channel to a shared conversation and
 * then read it, post to it or move the caller's read mark. A post sends the message itself to
 * everyone who has the channel and then refreshes their state, which holds channels, unread counts
 * and last messages. Changes to projects, friendships or users trigger the same refresh.
 */
import {z} from "zod";
import {accounts, type User} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {createIdempotencyCache} from "../http/idempotency.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {accountNamespace, publicProfile} from "./account-sockets.ts";
import {friends} from "./friends.ts";

const sendBody = z.strictObject({content: z.string().trim().min(1).max(2000), requestId: z.uuid()});
const pageQuery = z.strictObject({
  limit: z.coerce.number().int().min(1).max(100),
  before: z.coerce.number().int().positive().optional(),
});

/** A channel as one user addresses it: a direct conversation has the other person's id. */
interface ChannelRef {
  readonly kind: "project" | "friend";
  readonly id: string;
}

interface ChatMessage {
  readonly id: string;
  /**
   * Counts from 1 without gaps within a conversation, so the last sequence equals the number of
   * messages. Paging and read marks rely on this.
   */
  readonly sequence: number;
  readonly requestId: string;
  readonly author: User;
  readonly content: string;
  readonly createdAt: number;
}

interface Conversation {
  readonly messages: ChatMessage[];
  /** The last read sequence by user. */
  readonly readMarks: Map<User, number>;
}

/**
 * Reduces the author to the public profile; messages must pass through here before they are sent
 * to clients.
 */
const describe = (message: ChatMessage) => ({...message, author: publicProfile(message.author)});

/** Chat between people: one channel per project and per pair of friends, and the `/human-chat` socket. */
export const humanChat = defineModule(core => {
  const people = accounts(core);
  const projects = rooms(core);
  const circle = friends(core);
  const conversations = new Map<string, Conversation>();
  const once = createIdempotencyCache<ChatMessage>();

  function conversationOf(user: User, {kind, id}: ChannelRef): Conversation {
    // Sorting gives both friends the same key: u1 addressing u2 and u2 addressing u1 both reach
    // "u1 u2".
    const key = kind === "project" ? id : [user.id, id].sort().join(" ");
    const conversation = conversations.get(key) ?? {messages: [], readMarks: new Map()};
    // Stored even on a first read, so that later callers share the same message list and read
    // marks.
    conversations.set(key, conversation);
    return conversation;
  }

  const channelsOf = (user: User) => [
    ...projects
      .all()
      .filter(room => room.members.has(user.id))
      .map(({id, name}) => ({kind: "project" as const, id, name})),
    ...circle.friendsOf(user).map(friend => ({kind: "friend" as const, ...publicProfile(friend)})),
  ];

  function stateOf(user: User) {
    const channels = channelsOf(user).map(channel => {
      const {messages, readMarks} = conversationOf(user, channel);
      const lastReadSequence = readMarks.get(user) ?? 0;
      const last = messages.at(-1);
      // A user's own messages do not count as unread. With a read mark of 3, an own message 4 and
      // a friend's message 5 give 1.
      const unread = messages.filter(
        ({sequence, author}) => sequence > lastReadSequence && author !== user,
      ).length;
      return {...channel, lastReadSequence, lastMessage: last && describe(last), unread};
    });
    return {channels};
  }

  function refresh(): void {
    // Runs for every client on each change, which stays quiet because update skips a state equal
    // to the last one sent. A new client has no last state and so receives its first one.
    for (const {user, update} of clients) update("human-chat:state", stateOf(user));
  }

  const clients = accountNamespace(core, "/human-chat", "Sign in to chat.", refresh);

  function post(author: User, channel: ChannelRef, content: string, requestId = core.uuid()): ChatMessage {
    const conversation = conversationOf(author, channel);
    const sequence = conversation.messages.length + 1;
    const message = {id: core.id("chat"), sequence, requestId, author, content, createdAt: core.now()};
    conversation.messages.push(message);
    for (const {user, socket} of clients) {
      // Each recipient gets the channel under their own address: when u1 writes to u2, u1 sees the
      // id u2 and u2 sees the id u1. Clients without this conversation get nothing.
      const own = channelsOf(user).find(candidate => conversationOf(user, candidate) === conversation);
      if (own)
        socket.emit("human-chat:message", {
          channel: {kind: own.kind, id: own.id},
          message: describe(message),
        });
    }
    refresh();
    return message;
  }

  for (const kind of ["project", "friend"] as const) {
    const path = `/human-chat/${kind}s/:id`;
    const authorize = (user: User, id: string) => {
      // Called for the error it throws, before the conversation is looked up, so a refused friend
      // id does not create an empty conversation.
      if (kind === "project") projects.accessFor(user, id);
      else circle.friendOf(user, id);
      return {user, ...conversationOf(user, {kind, id})};
    };

    core.routes.get(`${path}/messages`, (ctx, id) => {
      const {messages} = authorize(people.authenticate(ctx), id);
      // Query values are strings, hence the coercion in the schema. A missing limit or an unknown
      // parameter is refused.
      const {data} = pageQuery.safeParse(Object.fromEntries(ctx.query));
      if (!data) throw new HttpError(400, "This page of messages is not valid.");
      const {limit, before = Number.POSITIVE_INFINITY} = data;
      const earlier = messages.filter(({sequence}) => sequence < before);
      // Returns the newest messages before the cursor, oldest first. With 5 messages, before 5 and
      // limit 2, messages 3 and 4 are returned and hasMore is true. The limit must be at least 1,
      // because slice(-0) would return the whole list.
      return {messages: earlier.slice(-limit).map(describe), hasMore: earlier.length > limit};
    });

    core.routes.post(`${path}/messages`, async (ctx, id) => {
      const {user} = authorize(people.authenticate(ctx), id);
      const {content, requestId} = await ctx.body(sendBody);
      // The user id is part of the key, so equal request ids from two users do not collide.
      const message = once(`${user.id} ${requestId}`, {kind, id, content}, () =>
        post(user, {kind, id}, content, requestId),
      );
      return {message: describe(message)};
    });

    core.routes.post(`${path}/read`, async (ctx, id) => {
      const {user, messages, readMarks} = authorize(people.authenticate(ctx), id);
      // The upper bound is the last sequence, so nobody can mark future messages as read, and an
      // empty conversation accepts no mark.
      const {through} = await ctx.body(z.strictObject({through: z.int().min(1).max(messages.length)}));
      // The mark does not move back: if a request for 5 arrives after one for 8, it stays at 8.
      const lastReadSequence = Math.max(readMarks.get(user) ?? 0, through);
      readMarks.set(user, lastReadSequence);
      refresh();
      return {lastReadSequence};
    });
  }

  const {onChanged, onJoined, onRemoved} = projects;
  // Each of these events can change a user's channels or the names shown in them.
  for (const subscribe of [onChanged, onJoined, onRemoved, circle.onChanged, people.onUserChanged])
    subscribe(refresh);

  // These skip the access checks and the request cache of the routes, so callers must pass a
  // channel that the user may use. The list is the live array, not a copy.
  return {post, list: (user: User, channel: ChannelRef) => conversationOf(user, channel).messages};
});
