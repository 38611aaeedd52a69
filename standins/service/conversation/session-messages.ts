/*
 * Keeps context messages per room and moves each from pending to accepted or declined, and from
 * accepted to delivered. Messages enter through the POST route or by a direct call of `offer`, the
 * recipient decides through the PATCH route, and `deliver` hands accepted ones out once. All of
 * them work on the same message objects, which the room's snapshot also lists, so a changed status
 * shows up there without being copied.
 */
import {z} from "zod";
import {defineModule} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {HttpError} from "../http/router.ts";
import {type Room, type RoomAccess, rooms} from "../projects/rooms.ts";
import {type StoredThread, threads} from "./threads.ts";

interface SessionMessage {
  readonly id: string;
  readonly sourceThreadId: string;
  readonly targetThreadId: string;
  /**
   * The owner of the target thread at the time of the offer. Only this member can accept or
   * decline.
   */
  readonly recipientId: string | undefined;
  readonly kind: "person";
  readonly authorName: string;
  readonly content: string;
  status: "pending" | "accepted" | "declined";
  deliveredAt?: string;
}

const MAX_BYTES = 8192;

/** Context offered by one thread to another thread's agent, subject to the recipient's approval. */
export const sessionMessages = defineModule(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const encryption = requestEncryption(core);
  const byRoom = new Map<Room, SessionMessage[]>();
  // Keyed by member and client id, like the map for sent messages, so that a retry finds the first
  // offer.
  const accepted = new Map<string, SessionMessage>();
  const list = (room: Room) => byRoom.get(room) ?? [];
  projects.extendSnapshot(room => ({sessionMessages: list(room)}));

  // Adds a new message on every call. Recognizing retries, limiting the size and notifying the
  // room are left to the caller.
  function offer(
    {room, member}: RoomAccess,
    source: StoredThread,
    target: StoredThread,
    content: string,
  ): SessionMessage {
    const message: SessionMessage = {
      id: core.id("context"),
      sourceThreadId: source.id,
      targetThreadId: target.id,
      recipientId: target.ownerId,
      kind: "person",
      authorName: member.name,
      content,
      status: "pending",
    };
    byRoom.set(room, [...list(room), message]);
    return message;
  }

  core.routes.post("/rooms/:room/session-messages", async (ctx, id) => {
    const access = projects.authorize(ctx, id);
    const {sourceThreadId, targetThreadId, content, clientId} = await encryption.decryptBody(
      ctx,
      "service",
      z.strictObject({
        sourceThreadId: z.string(),
        targetThreadId: z.string(),
        content: z.string().trim().min(1),
        clientId: z.uuid(),
      }),
    );
    // Counts UTF-8 bytes, not characters: 3000 euro signs take 9000 bytes and are refused, while
    // 8192 ASCII letters just fit.
    if (Buffer.byteLength(content) > MAX_BYTES) throw new HttpError(413, "Keep this message under 8 KB.");
    const key = `${access.member.id} ${clientId}`;
    // The threads are looked up only on the first attempt. A retry returns the stored message,
    // even with other content or after one of the threads was removed.
    const message =
      accepted.get(key) ??
      offer(
        access,
        sessions.find(access.room, sourceThreadId),
        sessions.find(access.room, targetThreadId),
        content,
      );
    accepted.set(key, message);
    projects.notifyChanged(access.room);
    return message;
  });

  core.routes.patch("/rooms/:room/session-messages/:message", async (ctx, id, messageId) => {
    const {room, member} = projects.authorize(ctx, id);
    const {decision} = await ctx.body(z.strictObject({decision: z.enum(["accepted", "declined"])}));
    const message = list(room).find(candidate => candidate.id === messageId);
    if (!message) throw new HttpError(404, "This message no longer exists.");
    if (message.recipientId !== member.id)
      throw new HttpError(403, "Only its recipient can decide on this message.");
    // Repeating the same decision succeeds, which makes retries harmless. Changing an accepted
    // message to declined, or the reverse, throws 409.
    if (message.status !== "pending" && message.status !== decision)
      throw new HttpError(409, "This message was already decided on.");
    message.status = decision;
    projects.notifyChanged(room);
    return message;
  });

  return {
    offer,
    /** Returns the thread's accepted, undelivered messages and marks them delivered. */
    deliver(room: Room, threadId: string): readonly SessionMessage[] {
      // The list is filtered before any message is marked, and a second call finds `deliveredAt`
      // set and returns nothing for the same messages.
      const due = list(room).filter(
        message =>
          message.targetThreadId === threadId && message.status === "accepted" && !message.deliveredAt,
      );
      for (const message of due) message.deliveredAt = new Date(core.now()).toISOString();
      return due;
    },
  };
});
