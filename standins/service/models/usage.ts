/*
 * Keeps simulated token usage and a native session for each thread, and lets a client compact that
 * session's context. A settled run goes through record, which meters it, adds it to the totals,
 * raises the session's revision and copies the results onto the thread. The context route reports
 * the session id and revision, and the compact route demands both back, so a compaction applies
 * only to the state that the client saw. Compactions are stored by request id, which makes them
 * repeatable.
 */
import {z} from "zod";
import type {StoredMessage} from "../conversation/messages.ts";
import {runs} from "../conversation/runs.ts";
import {type StoredThread, threads} from "../conversation/threads.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import {findModel} from "./catalog.ts";

const SYSTEM_PROMPT_TOKENS = 9400;
const INPUT_USD_PER_TOKEN = 1.2 / 1_000_000;
const OUTPUT_USD_PER_TOKEN = 15 / 1_000_000;

const compactBody = z.strictObject({
  requestId: z.uuid(),
  expectedNativeSessionId: z.string(),
  expectedSessionRevision: z.int(),
});

/**
 * A compaction as it is stored and returned: the client's request with its progress. The result is
 * set on completion.
 */
type Maintenance = z.infer<typeof compactBody> & {status: "pending" | "complete"; result?: object};

/** Estimates a run's usage: one model request per tool call, and one for the final reply. */
export function meterRun(prompt: Pick<StoredMessage, "content">, reply: StoredMessage) {
  // For example, a 400-character prompt with one tool call and an 80-character reply makes 2
  // requests, 2 * (9400 + 100) = 19000 input tokens and 20 + 192 = 212 output tokens, which cost
  // about 0.026 USD.
  const requests = (reply.tools?.length ?? 0) + 1;
  const reasoningTokens = 96 * requests;
  const inputTokens = requests * (SYSTEM_PROMPT_TOKENS + Math.ceil(prompt.content.length / 4));
  const outputTokens = Math.ceil(reply.content.length / 4) + reasoningTokens;
  // The first request writes the system prompt to the cache and each later one reads it, so a run
  // without tool calls has no cache-read tokens.
  return {
    requests,
    measuredRequests: requests,
    inputTokens,
    outputTokens,
    cacheReadTokens: (requests - 1) * SYSTEM_PROMPT_TOKENS,
    cacheWriteTokens: SYSTEM_PROMPT_TOKENS,
    reasoningTokens,
    cacheReadRequests: requests,
    cacheWriteRequests: requests,
    reasoningRequests: requests,
    pricedRequests: requests,
    actualCostUSD: inputTokens * INPUT_USD_PER_TOKEN + outputTokens * OUTPUT_USD_PER_TOKEN,
  };
}

/** The engine's side of a thread. It exists from the first run on. */
interface NativeSession {
  readonly id: string;
  readonly totals: Record<string, number>;
  readonly maintenance: Maintenance[];
  /**
   * Goes up by one with each recorded run and each completed compaction, which is how an outdated
   * compaction request is recognized.
   */
  revision: number;
  context: {source: string; tokens: number; contextWindow: number; measuredAt: string};
  taskRouting?: object;
}

/** Usage totals that grow with every run, each thread's native context, and its compaction. */
export const usage = defineModule(core => {
  const projects = rooms(core);
  const sessions = threads(core);
  const agentRuns = runs(core);
  // Keyed by the thread object itself, so a session does not keep its thread in memory.
  const natives = new WeakMap<StoredThread, NativeSession>();
  let isStalled = false;

  const now = () => new Date(core.now()).toISOString();

  function record(room: Room, prompt: Pick<StoredMessage, "content">, reply: StoredMessage): void {
    const thread = sessions.list(room).find(({id}) => id === reply.threadId);
    const model = findModel(reply.modelId);
    // A reply whose thread is gone or whose model is unknown leaves all totals unchanged.
    if (!thread || !model) return;
    const run = meterRun(prompt, reply);
    const previous = natives.get(thread);
    // The context builds on the previous one. A first run with 212 output tokens and 2 requests
    // gives 9400 + 212 + 1600 = 11212, and the next run starts from there, or from a quarter of it
    // after a compaction.
    const tokens = (previous?.context.tokens ?? SYSTEM_PROMPT_TOKENS) + run.outputTokens + 800 * run.requests;
    const measured = {contextWindow: model.contextLength, measuredAt: now()};
    const context = {source: "native-estimate", tokens, ...measured};
    const native = previous ?? {id: core.id("native"), totals: {}, maintenance: [], revision: 0, context};
    const totals: Record<string, number> = native.totals;
    for (const [field, value] of Object.entries(run)) totals[field] = (totals[field] ?? 0) + value;
    // The revision is read before it is raised below, so a first run reports 0 history messages
    // and a second one 2.
    const taskRouting = {
      v: 1,
      mode: previous ? "continue" : "fresh",
      reason: "selected",
      decidedAt: now(),
      historyMessages: 2 * native.revision,
      selectedExcerpts: 0,
      nativeBehavior: previous ? "reuse-requested" : "replay-requested",
    };
    // The session object is replaced, but its totals and maintenance list are carried over by
    // reference, so the thread's fields keep pointing at the live data.
    natives.set(thread, {...native, revision: native.revision + 1, context, taskRouting});
    thread.usage = totals;
    thread.lastUsageCall = {modelId: model.id, inputTokens: tokens - run.outputTokens, ...measured};
  }
  agentRuns.onSettled(({room, prompt, reply}) => record(room, prompt, reply));

  function authorize(ctx: RequestContext, roomId: string, threadId: string) {
    const {room, member} = projects.authorize(ctx, roomId);
    const thread = sessions.findOwn(room, threadId, member.id);
    const native = natives.get(thread);
    const latest = native?.maintenance.at(-1);
    // An unfinished compaction blocks a new one just as a live run does.
    const busy = agentRuns.liveIn(threadId) !== undefined || latest?.status === "pending";
    return {room, thread, native, latest, busy};
  }

  core.routes.get("/rooms/:room/threads/:thread/context", (ctx, roomId, threadId) => {
    const {native, latest, busy} = authorize(ctx, roomId, threadId);
    if (!native)
      return {
        capability: {available: false, busy, reason: "There is nothing to compact before the first reply."},
      };
    return {
      capability: {available: true, busy, nativeSessionId: native.id, sessionRevision: native.revision},
      context: native.context,
      taskRouting: native.taskRouting,
      maintenance: latest,
    };
  });

  core.routes.post("/rooms/:room/threads/:thread/context/compact", async (ctx, roomId, threadId) => {
    const body = await ctx.body(compactBody);
    // Looked up after the body has arrived, because the session may change during that wait.
    // Nothing below awaits, so the checks and the compaction see the same state.
    const {room, thread, native, busy} = authorize(ctx, roomId, threadId);
    if (!native) throw new HttpError(409, "This session has no context to compact.");
    // A known request id skips the checks below. They would refuse a retry, since its own pending
    // entry makes the session busy and its own completion has raised the revision.
    let request = native.maintenance.find(({requestId}) => requestId === body.requestId);
    if (!request) {
      if (busy) throw new HttpError(409, "Wait for this session’s requests to finish.");
      if (body.expectedNativeSessionId !== native.id || body.expectedSessionRevision !== native.revision)
        throw new HttpError(409, "The session’s context has changed. Try again.");
      request = {...body, status: "pending"};
      native.maintenance.push(request);
    }
    // Completes a new request or one left pending by a stall. A request that is already complete
    // falls through and is returned unchanged.
    if (request.status === "pending" && !isStalled) {
      native.revision += 1;
      native.context = {...native.context, tokens: Math.ceil(native.context.tokens / 4), measuredAt: now()};
      Object.assign(request, {status: "complete", result: {context: native.context}});
    }
    thread.contextMaintenance = native.maintenance;
    projects.notifyChanged(room);
    return request;
  });

  return {
    record,
    /** While stalled, a compaction stays pending. It completes when it is checked afterwards. */
    setCompactionStalled(stalled: boolean): void {
      // Clearing the flag completes nothing by itself: a pending compaction finishes when its
      // request id is posted again, while the context route merely reports it.
      isStalled = stalled;
    },
  };
});
