import {z} from "zod";
import {defineArea} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {Refusal} from "../http/router.ts";
import {type Room, rooms, type Visit} from "../projects/rooms.ts";
import {type StoredThread, threads} from "./threads.ts";

interface SessionMessage {
  readonly id: string;
  readonly sourceThreadId: string;
  readonly targetThreadId: string;
  readonly recipientId: string | undefined;
  readonly kind: "person";
  readonly authorName: string;
  readonly content: string;
  status: "pending" | "accepted" | "declined";
  deliveredAt?: string;
}

const MAX_BYTES = 8192;

/** Context that one session offers to the agent of another; its recipient decides. */
export const sessionMessages = defineArea(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const encryption = requestEncryption(core);
  const byRoom = new Map<Room, SessionMessage[]>();
  const accepted = new Map<string, SessionMessage>();
  const list = (room: Room) => byRoom.get(room) ?? [];
  projects.describe(room => ({sessionMessages: list(room)}));

  function offer(
    {room, member}: Visit,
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

  core.routes.post("/rooms/:room/session-messages", async (call, id) => {
    const visit = projects.enter(call, id);
    const {sourceThreadId, targetThreadId, content, clientId} = await encryption.open(
      call,
      "service",
      z.strictObject({
        sourceThreadId: z.string(),
        targetThreadId: z.string(),
        content: z.string().trim().min(1),
        clientId: z.uuid(),
      }),
    );
    if (Buffer.byteLength(content) > MAX_BYTES) throw new Refusal(413, "Keep this message under 8 KB.");
    const key = `${visit.member.id} ${clientId}`;
    const message =
      accepted.get(key) ??
      offer(
        visit,
        sessions.find(visit.room, sourceThreadId),
        sessions.find(visit.room, targetThreadId),
        content,
      );
    accepted.set(key, message);
    projects.changed(visit.room);
    return message;
  });

  core.routes.patch("/rooms/:room/session-messages/:message", async (call, id, messageId) => {
    const {room, member} = projects.enter(call, id);
    const {decision} = await call.body(z.strictObject({decision: z.enum(["accepted", "declined"])}));
    const message = list(room).find(candidate => candidate.id === messageId);
    if (!message) throw new Refusal(404, "This message no longer exists.");
    if (message.recipientId !== member.id)
      throw new Refusal(403, "Only its recipient can decide on this message.");
    if (message.status !== "pending" && message.status !== decision)
      throw new Refusal(409, "This message was already decided on.");
    message.status = decision;
    projects.changed(room);
    return message;
  });

  return {
    offer,
    /** The accepted messages that a session's agent has not read yet; from now on it has. */
    deliver(room: Room, threadId: string): readonly SessionMessage[] {
      const due = list(room).filter(
        message =>
          message.targetThreadId === threadId && message.status === "accepted" && !message.deliveredAt,
      );
      for (const message of due) message.deliveredAt = new Date(core.now()).toISOString();
      return due;
    },
  };
});
