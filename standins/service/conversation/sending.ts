import {z} from "zod";
import {createAgent} from "../agent/agent.ts";
import {defineArea} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {Refusal} from "../http/router.ts";
import {MODELS, models} from "../models/models.ts";
import {rooms, type Visit} from "../projects/rooms.ts";
import {attachments} from "./attachments.ts";
import {messages, type StoredMessage} from "./messages.ts";
import {CAPABILITY_HEADER, runs} from "./runs.ts";
import {sessionMessages} from "./session-messages.ts";
import {threads} from "./threads.ts";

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

/** New messages: to the people of a session, to its agent, or into a run that is under way. */
export const sending = defineArea(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const transcript = messages(core);
  const offers = models(core);
  const encryption = requestEncryption(core);
  const agentRuns = runs(core);
  const files = attachments(core);
  const context = sessionMessages(core);
  const agent = createAgent(core);
  /** Member and client id → the message made for it, so that a repeated request does nothing twice. */
  const accepted = new Map<string, StoredMessage>();

  function repeatedMessage({member}: Visit, {clientId, content}: Draft): StoredMessage | undefined {
    const message = accepted.get(`${member.id} ${clientId}`);
    if (message && message.content !== content)
      throw new Refusal(409, "This message was already sent with other words.");
    return message;
  }

  function post({room, member}: Visit, body: Draft, more: Partial<StoredMessage>): StoredMessage {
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

  core.routes.post("/rooms/:room/messages", async (call, id) => {
    const visit = projects.enter(call, id);
    const {room, member} = visit;
    const body = await encryption.open(call, "service", messageBody);
    const repeated = repeatedMessage(visit, body);
    if (repeated) return repeated;
    const thread = sessions.find(room, body.threadId);
    const {content, attachments, modelId, options, harnessId = "opencode"} = body;
    if (content.trim() === "" && !attachments) throw new Refusal(400, "Write a message first.");
    if (body.askAgent) {
      sessions.findOwn(room, thread.id, member.id);
      if (!offers.canAnswer(harnessId, modelId))
        throw new Refusal(422, "This model is not available here. Choose another one.");
      if (options && options.capabilityRevision !== offers.revisionOf(harnessId, modelId))
        throw new Refusal(409, "The effort options have changed. Choose the effort again.");
    }
    const message = post(visit, body, {
      modelId,
      attachments: attachments?.map(file => files.find(room, file)),
    });
    if (thread.titlePending) Object.assign(thread, {title: titleFor(content), titlePending: false});
    if (!sessions.isOwn(thread, member.id)) context.offer(visit, thread, thread, content);
    projects.changed(room);
    if (body.askAgent) {
      const reply = transcript.add(room, {
        id: core.id("message"),
        threadId: thread.id,
        role: "assistant",
        authorId: "assistant",
        authorName: MODELS.find(model => model.id === modelId)?.name,
        content: "",
        createdAt: message.createdAt,
        status: "queued",
        modelId,
        acceptedEffort: options?.effort,
        ...offers.engine(harnessId),
      });
      agentRuns.request(room, message, reply, agent);
    }
    return message;
  });

  core.routes.post("/rooms/:room/steer", async (call, id) => {
    const visit = projects.enter(call, id);
    const purpose = call.header(CAPABILITY_HEADER) === undefined ? "service" : "runs";
    const body = await encryption.open(call, purpose, steerBody);
    const repeated = repeatedMessage(visit, body);
    if (repeated) return repeated;
    const run = agentRuns.find(body.steerRunId);
    sessions.findOwn(visit.room, body.threadId, visit.member.id);
    if (run?.room !== visit.room || run.reply.threadId !== body.threadId)
      throw new Refusal(404, "This response no longer exists.");
    agentRuns.checkRoute(call, run);
    if (run.state !== "live")
      throw new Refusal(409, "The response finished before your message arrived.", "steering_finished");
    const message = post(visit, body, {steering: {runId: run.id}});
    run.steers.push(message);
    projects.changed(visit.room);
    return message;
  });
});

/** A session is named after the first words written in it. */
function titleFor(content: string): string {
  const words = content.replaceAll(/\s+/g, " ").trim();
  return words === "" ? "Shared files" : words.length <= 48 ? words : `${words.slice(0, 47).trimEnd()}…`;
}
