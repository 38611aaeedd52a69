/*
 * Receives session transcripts in gzipped batches, keeps them per room and rebuilds threads from
 * them. A client opens a source, learns the stream id and the position to continue from, posts
 * records to that stream, and then posts a completion, which publishes the thread. The stream id
 * ties these calls together: a restart or a rejection replaces the stream, so calls with the old
 * id no longer write. A main session and its sub-agents are separate sources that meet when the
 * thread is built.
 */
import {gunzipSync} from "node:zlib";
import {z} from "zod";
import type {User} from "../accounts/accounts.ts";
import {messages} from "../conversation/messages.ts";
import {threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {parseJson, validateBody} from "../http/http-handler.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {importCapabilities} from "../uploads/capabilities.ts";
import {append, positionOf, recordSchema, rowsOf, type SourceStream} from "./source-stream.ts";
import {claudeEvents, codexEvents} from "./transcript-events.ts";
import {messagesOf} from "./transcript-messages.ts";

const CAPABILITY = {
  version: 2,
  maxBodyBytes: 1_048_576,
  maxRecordsPerRequest: 256,
  tailMessages: 40,
  pageMessages: 50,
  mapperVersion: 1,
  gzip: true,
};

/**
 * Covers just the header line, so the escaped line breaks of a key inside JSON do not hide it.
 */
const PRIVATE_KEY = /-----BEGIN [A-Z ]*PRIVATE KEY-----/;
const MAX_TITLE_LENGTH = 80;

/**
 * No part admits a slash, so the joined id in `address` is distinct for each key. The optional
 * group in `agentId` admits the default of a path without an agent, which marks a main source.
 */
const keySchema = z.object({
  tool: z.enum(["codex", "claude-code"]),
  sessionId: z.string().regex(/^[A-Za-z0-9][\w.:-]{0,127}$/),
  agentId: z.string().regex(/^(?:[A-Za-z0-9][\w-]{0,127})?$/),
});
const revision = z.string().regex(/^[0-9a-f]{64}$/);
const byteCount = z.int().min(0);
const optionalText = z.string().optional();

const openSchema = z.strictObject({
  revision,
  bytes: byteCount,
  nativeSessionId: z.string().min(1),
  titleHint: z.string().min(1).optional(),
  agent: z
    .object({
      name: optionalText,
      kind: optionalText,
      launchToolUseId: optionalText,
      parentAgentId: optionalText,
    })
    .optional(),
  restart: z.strictObject({expectedStream: z.string()}).optional(),
});
const batchSchema = z.strictObject({stream: z.string(), revision, records: z.array(recordSchema).min(1)});
const completionSchema = z.strictObject({
  stream: z.string(),
  revision,
  bytes: byteCount,
  through: byteCount,
  reason: z.enum(["complete", "incomplete-record", "source-active"]),
});

interface ImportedSource {
  readonly key: z.infer<typeof keySchema>;
  opened: z.infer<typeof openSchema>;
  stream: SourceStream;
  state: "receiving" | "partial" | "complete" | "rejected";
  completed?: {readonly revision: string; readonly through: number};
  /** The session that a main source became. */
  threadId?: string;
}

/** Receives the transcripts of local coding tools and turns each main session into a thread. */
export const importedSources = defineModule(core => {
  const {routes} = core;
  const projects = rooms(core);
  const sessions = threads(core);
  const history = messages(core);
  const byRoom = new WeakMap<Room, Map<string, ImportedSource>>();
  let capability = CAPABILITY;

  // Merges into the current limits, so an earlier change stays unless it is overridden. The batch
  // check reads the same variable that is offered here, which keeps the advertised and enforced
  // limits equal.
  function setLimits(limits: Partial<typeof CAPABILITY>): void {
    capability = {...capability, ...limits};
    importCapabilities(core).offer("transcripts", capability);
  }
  setLimits({});

  // Stores the map even when it was just created, so that callers who add a source change the map
  // that later calls see.
  function sourcesOf(room: Room): Map<string, ImportedSource> {
    const sources = byRoom.get(room) ?? new Map();
    byRoom.set(room, sources);
    return sources;
  }
  const list = (room: Room) => [...sourcesOf(room).values()];
  const newStream = (): SourceStream => ({id: core.id("stream"), records: []});

  // Authorizes the room before it validates the key. A sub-agent's id looks like "codex/s1/a1".
  function address(ctx: RequestContext, [roomId = "", tool, sessionId, agentId = ""]: readonly string[]) {
    const {room, user} = projects.authorize(ctx, roomId);
    const key = validateBody(keySchema, {tool, sessionId, agentId});
    return {room, user, key, id: Object.values(key).join("/")};
  }

  function writable({room, id}: ReturnType<typeof address>, stream: string): ImportedSource {
    const source = sourcesOf(room).get(id);
    if (!source) throw new HttpError(404, "This source was never opened.", "SOURCE_NOT_FOUND");
    // Must come before the stream check: a rejection also replaces the stream, and the client
    // would otherwise be told of a mismatch instead of the rejection.
    if (source.state === "rejected") throw new HttpError(422, "This source was rejected.");
    if (source.stream.id !== stream) throw streamMismatch();
    return source;
  }

  /** Rebuilds a session's thread from its main source and its sub-agents. */
  function publish(room: Room, author: User, {tool, sessionId}: ImportedSource["key"]): void {
    const family = list(room).filter(({key}) => key.tool === tool && key.sessionId === sessionId);
    const main = family.find(({key}) => key.agentId === "");
    // A sub-agent may complete before its main source is opened. Nothing is lost, because the main
    // source's own completion gathers the family again.
    if (!main) return;
    const eventsOf = ({stream}: ImportedSource) =>
      rowsOf(stream).flatMap(tool === "codex" ? codexEvents : claudeEvents);
    const events = eventsOf(main);
    const [prompt] = events.flatMap(event => (event.kind === "prompt" ? [event.text] : []));
    if (prompt === undefined) return;

    // Without a hint, the first prompt becomes the title: line breaks and runs of spaces shrink to
    // one space, and the rest is cut to 80 characters.
    const title = main.opened.titleHint ?? prompt.replace(/\s+/g, " ").trim().slice(0, MAX_TITLE_LENGTH);
    const thread =
      sessions.list(room).find(({id}) => id === main.threadId) ?? sessions.create(room, author, title);
    // Remembering the thread lets a repeated completion rebuild it instead of adding a second one.
    // If the thread is no longer listed, a new one takes its place.
    main.threadId = thread.id;
    thread.source = {tool};
    const imported = messagesOf({
      threadId: thread.id,
      author,
      origin: {tool, sessionId, importedAt: new Date(core.now()).toISOString()},
      events,
      agents: family
        .filter(source => source !== main)
        .map(child => ({id: child.key.agentId, link: child.opened.agent, events: eventsOf(child)})),
    });
    history.importHistory(room, thread, imported, Math.min(imported.length, capability.tailMessages));
  }

  routes.get("/rooms/:room/imported-sources", (ctx, roomId) => ({
    sources: list(projects.authorize(ctx, roomId).room).map(({key, state, completed}) => ({
      key,
      state,
      completed,
    })),
  }));

  const sessionPath = "/rooms/:room/imported-sources/:tool/:session";
  // Both paths share the handlers. The shorter one passes no agent, and `address` fills in the
  // default.
  for (const path of [sessionPath, `${sessionPath}/agents/:agent`]) {
    routes.put(path, async (ctx, ...params) => {
      const {room, key, id} = address(ctx, params);
      const opened = await ctx.body(openSchema);
      // Opening a known source again keeps its stream and records, which is how an interrupted
      // client resumes.
      const source = sourcesOf(room).get(id) ?? {key, opened, stream: newStream(), state: "receiving"};
      sourcesOf(room).set(id, source);
      // Returns before the restart is looked at, so a rejected source cannot be restarted.
      if (source.state === "rejected") return {state: source.state};
      if (opened.restart) {
        // A restart must name the current stream. Repeating one with the old id therefore fails
        // rather than dropping records received since.
        if (opened.restart.expectedStream !== source.stream.id) throw streamMismatch();
        Object.assign(source, {stream: newStream(), state: "receiving", completed: undefined});
      }
      source.opened = opened;
      const position = positionOf(source.stream);
      // A file of 500 bytes whose stream already reached byte 800 must have shrunk, so a rewrite
      // is suspected. "unchanged" also needs the complete state, because later records set it back
      // to receiving.
      return {
        state: source.state,
        stream: source.stream.id,
        ...position,
        rewriteSuspected: opened.bytes < position.next.byteOffset,
        unchanged: source.state === "complete" && source.completed?.revision === opened.revision,
      };
    });

    routes.post(`${path}/records`, async (ctx, ...params) => {
      const target = address(ctx, params);
      if (ctx.header("content-encoding") !== "gzip") throw new HttpError(415, "Records must be compressed.");
      const json = gunzipSync(await ctx.bytes());
      const body = parseJson(json);
      ctx.recordBody(body);
      const {stream, records} = validateBody(batchSchema, body);
      // The byte limit applies to the decompressed JSON, not to the body as it was sent.
      if (json.length > capability.maxBodyBytes || records.length > capability.maxRecordsPerRequest)
        throw new HttpError(413, "This batch is too large.");
      const source = writable(target, stream);
      if (PRIVATE_KEY.test(json.toString())) {
        // This batch was not appended yet, and the new stream drops the earlier records too.
        Object.assign(source, {stream: newStream(), state: "rejected", completed: undefined});
        throw new HttpError(422, "This source contains a private key.");
      }
      append(source.stream, records);
      source.state = "receiving";
      return {next: positionOf(source.stream).next};
    });

    routes.post(`${path}/complete`, async (ctx, ...params) => {
      const target = address(ctx, params);
      const {stream, bytes, through, reason, ...body} = await ctx.body(completionSchema);
      const source = writable(target, stream);
      const {next} = positionOf(source.stream);
      // The claimed end must be the stream's end and must not lie inside a split row. With 900 of
      // 1000 bytes received, "source-active" is accepted and gives a partial source, while
      // "complete" gets a 409.
      if (
        next.byteOffset !== through ||
        next.fragmentOffset !== 0 ||
        (reason === "complete" && through !== bytes)
      )
        throw new HttpError(409, "The stream does not end there.", "SOURCE_NOT_READY");
      source.state = reason === "complete" ? "complete" : "partial";
      source.completed = {revision: body.revision, through};
      // Partial sources are published too, and a later completion rebuilds the thread with more
      // rows.
      publish(target.room, target.user, target.key);
      return {};
    });
  }

  return {
    list,
    /** Changes the advertised and enforced capability. */
    setLimits,
  };
});

const streamMismatch = () => new HttpError(409, "The source has another stream.", "STREAM_MISMATCH");
