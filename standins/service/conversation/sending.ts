/*
 * Accepts messages over two routes, one for new messages and one for steering a reply that is
 * still being written. Both authorize the room, decrypt the body, answer a repeated client id with
 * the message stored earlier, and only then check the thread and store through `post`. A new
 * message either starts an agent run, is offered to the thread's owner as context, or is simply
 * stored. The map `accepted` serves both routes, so a client id must be new across them.
 */
import {z} from "zod";
import {createAgent} from "../agent/agent.ts";
import {defineModule} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {HttpError} from "../http/router.ts";
import {decisions} from "../models/decisions.ts";
import {type RoomAccess, rooms} from "../projects/rooms.ts";
import {attachments} from "./attachments.ts";
import {messages, type StoredMessage} from "./messages.ts";
import {CAPABILITY_HEADER, runs} from "./runs.ts";
import {sessionMessages} from "./session-messages.ts";
import {threads} from "./threads.ts";

/**
 * An attachment list may be absent but not empty. The check for a blank message relies on this,
 * because an empty array would count as having attachments.
 */
const messageBody = z.strictObject({
  clientId: z.uuid(),
  threadId: z.string(),
  content: z.string(),
  modelId: z.string(),
  askAgent: z.boolean(),
  attachments: z.array(z.string()).min(1).max(8).optional(),
  harnessId: z.enum(["opencode", "pi", "claude-code", "codex"]).optional(),
  options: z
    .strictObject({kind: z.literal("effort"), effort: z.string(), capabilityRevision: z.string()})
    .optional(),
  routing: z.enum(["auto", "off"]).optional(),
  effortAuto: z.literal(true).optional(),
});

const steerBody = z.strictObject({
  clientId: z.uuid(),
  threadId: z.string(),
  content: z.string().min(1),
  steerRunId: z.string(),
});

type Draft = Pick<z.infer<typeof steerBody>, "clientId" | "threadId" | "content">;

/** Sending messages: to a thread's members, to its agent, or to steer a live run. */
export const sending = defineModule(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const transcript = messages(core);
  const router = decisions(core);
  const encryption = requestEncryption(core);
  const agentRuns = runs(core);
  const files = attachments(core);
  const context = sessionMessages(core);
  const agent = createAgent(core);
  /** Keyed by member and client id, which makes retries idempotent. */
  const accepted = new Map<string, StoredMessage>();

  // Returns the message stored for this member and client id, or undefined on the first attempt.
  // Reusing an id with different content throws 409, so that a client does not take the old
  // message for its new one.
  function repeatedMessage({member}: RoomAccess, {clientId, content}: Draft): StoredMessage | undefined {
    const message = accepted.get(`${member.id} ${clientId}`);
    if (message && message.content !== content)
      throw new HttpError(409, "This message was already sent with other words.");
    return message;
  }

  function post({room, member}: RoomAccess, body: Draft, more: Partial<StoredMessage>): StoredMessage {
    // If a reply is live in the thread, the message records how much of it existed at this moment.
    // When 120 characters have been written, `contentOffset` is 120, which places the message
    // within the reply's text. `more` is spread last and can override any field.
    const reply = agentRuns.liveIn(body.threadId)?.reply;
    const message = transcript.add(room, {
      id: core.id("message"),
      threadId: body.threadId,
      role: "user",
      authorId: member.id,
      authorName: member.name,
      authorImage: member.image,
      content: body.content,
      createdAt: new Date(core.now()).toISOString(),
      status: "complete",
      ...(reply && {runBoundary: {runId: reply.id, contentOffset: reply.content.length}}),
      ...more,
    });
    accepted.set(`${member.id} ${body.clientId}`, message);
    return message;
  }

  core.routes.post("/rooms/:room/messages", async (ctx, id) => {
    const access = projects.authorize(ctx, id);
    const {room, member} = access;
    const body = await encryption.decryptBody(ctx, "service", messageBody);
    // Nothing is awaited between this lookup and the `accepted.set` in `post`, so two simultaneous
    // attempts cannot both store a message. An `await` added in between would break that.
    const repeated = repeatedMessage(access, body);
    if (repeated) return repeated;
    const thread = sessions.find(room, body.threadId);
    const {content, attachments, modelId, harnessId = "opencode"} = body;
    if (content.trim() === "" && !attachments) throw new HttpError(400, "Write a message first.");
    if (body.askAgent) sessions.findOwn(room, thread.id, member.id);
    // Admission comes before `post`, so an error thrown here leaves no message in the transcript.
    // `admitted` is false when the agent was not asked, and the run below is then skipped.
    const admitted = body.askAgent && router.admit(access, core.id("message"), {...body, harnessId});
    const message = post(access, body, {
      modelId,
      attachments: attachments && files.attach(room, attachments),
    });
    if (thread.titlePending) Object.assign(thread, {title: titleFor(content), titlePending: false});
    // Asking the agent required ownership above, so a message that starts a run is never offered
    // as well. The thread is both source and target, because the words were written in the thread
    // whose owner decides.
    if (!sessions.isOwn(thread, member.id)) context.offer(access, thread, thread, content);
    projects.notifyChanged(room);
    if (admitted) {
      const reply = transcript.add(room, {
        threadId: thread.id,
        role: "assistant",
        authorId: "assistant",
        content: "",
        createdAt: message.createdAt,
        status: "queued",
        ...admitted,
      });
      agentRuns.enqueue(room, message, reply, agent);
    }
    return message;
  });

  core.routes.post("/rooms/:room/steer", async (ctx, id) => {
    const access = projects.authorize(ctx, id);
    const purpose = ctx.header(CAPABILITY_HEADER) === undefined ? "service" : "runs";
    const body = await encryption.decryptBody(ctx, purpose, steerBody);
    // Comes before the checks of the run, so a retry still gets its message after the run has
    // finished, instead of a 409.
    const repeated = repeatedMessage(access, body);
    if (repeated) return repeated;
    const run = agentRuns.find(body.steerRunId);
    sessions.findOwn(access.room, body.threadId, access.member.id);
    // An unknown run is undefined here and also fails the first comparison, so `run` is defined
    // from this point on.
    if (run?.room !== access.room || run.reply.threadId !== body.threadId)
      throw new HttpError(404, "This response no longer exists.");
    agentRuns.checkRoute(ctx, run);
    if (run.state !== "live")
      throw new HttpError(409, "The response finished before your message arrived.", "steering_finished");
    const message = post(access, body, {steering: {runId: run.id}});
    run.steers.push(message);
    projects.notifyChanged(access.room);
    return message;
  });
});

/** Derives a thread title from its first message. */
function titleFor(content: string): string {
  // Content that is only whitespace leaves `words` empty and yields "Shared files". Spreading the
  // string splits by code point, so the cut cannot halve an emoji's surrogate pair. A text of 60
  // characters keeps at most 47 plus the ellipsis, which stays within the limit of 48.
  const words = content.replaceAll(/\s+/g, " ").trim();
  const characters = [...words];
  if (characters.length > 48) return `${characters.slice(0, 47).join("").trimEnd()}…`;
  return words || "Shared files";
}
