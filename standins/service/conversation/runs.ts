import {setImmediate, setTimeout as sleep} from "node:timers/promises";
import {z} from "zod";
import {defineModule} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import type {StoredMessage} from "./messages.ts";
import {streamRun} from "./run-stream.ts";
import type {Agent, Run, RunStep, RunUpdate} from "./run-types.ts";

export const CAPABILITY_HEADER = "x-tobble-generation-capability";

const GRANT_TTL_MS = 60_000;
const STEP_DELAY_MS = 45;
const RUN_BOUND_PATH = /^\/api\/rooms\/([^/]+)\/(?:cancel|steer|threads\/([^/]+)\/questions\/[^/]+\/answer)$/;

/** Agent runs: one at a time per thread, with progress broadcast to the room. */
export const runs = defineModule(core => {
  const {routes, sockets, settings} = core;
  const projects = rooms(core);
  const encryption = requestEncryption(core);
  const all = new Map<string, Run>();
  const queued = new Map<Run, Agent>();
  const settleListeners: ((run: Run) => void)[] = [];
  let gate: PromiseWithResolvers<void> | undefined;

  const liveIn = (threadId: string) =>
    [...all.values()].find(run => run.reply.threadId === threadId && run.state === "live");
  const live = (room: Room) => [...all.values()].filter(run => run.room === room && run.state === "live");
  projects.extendSnapshot(room => ({
    activeRuns: live(room).map(run => run.active),
    runStages: live(room).flatMap(({id, active}) =>
      active.stage ? [{messageId: id, stage: active.stage}] : [],
    ),
  }));

  const emit = (run: Run, event: string, payload: object) =>
    sockets.to(projects.channel(run.room)).emit(event, payload);

  /** Starts a run once its thread is idle. The reply must already be in the transcript. */
  function enqueue(room: Room, prompt: StoredMessage, reply: StoredMessage, agent: Agent): void {
    const run: Run = {
      id: reply.id,
      room,
      prompt,
      reply,
      capability: core.secret(),
      order: {
        runId: reply.id,
        generation: core.id("generation"),
        incarnation: core.id("incarnation"),
        sequence: 0,
      },
      steers: [],
      abortController: new AbortController(),
      listeners: new Set(),
      state: "queued",
      startsNewSection: false,
      active: {messageId: reply.id, threadId: reply.threadId, steeringSupported: true},
    };
    all.set(run.id, run);
    if (liveIn(reply.threadId)) {
      queued.set(run, agent);
      projects.notifyChanged(room);
    } else void execute(run, agent);
  }

  async function execute(run: Run, agent: Agent): Promise<void> {
    run.state = "live";
    run.reply.status = "streaming";
    const seen = {
      kind: "ai",
      runId: run.id,
      modelName: run.reply.authorName ?? "Lumora AI",
      emoji: "👀",
    } as const;
    run.prompt.reactions = [...(run.prompt.reactions ?? []), seen];
    projects.notifyChanged(run.room);
    try {
      for await (const step of agent(run)) {
        run.abortController.signal.throwIfAborted();
        apply(run, step);
        await pause(run);
      }
      run.reply.modelCompletedAt = new Date(core.now()).toISOString();
      settle(run, "complete");
    } catch {
      // The agent threw, or the run was cancelled and has already settled.
      settle(run, "error");
    }
  }

  async function pause(run: Run): Promise<void> {
    const {signal} = run.abortController;
    await gate?.promise;
    const ms = settings.agentPace * STEP_DELAY_MS;
    if (ms > 0) await sleep(ms, undefined, {signal});
    else await setImmediate(undefined, {signal});
  }

  function apply(run: Run, step: RunStep): void {
    const {reply, order, active} = run;
    const {id: messageId, threadId} = reply;
    order.sequence += 1;
    const runProgress = {...order};
    const at = core.now();
    if ("text" in step) {
      const offset = reply.content.length;
      if (run.startsNewSection && offset > 0) reply.contentBreaks = [...(reply.contentBreaks ?? []), offset];
      run.startsNewSection = false;
      reply.content += step.text;
      emit(run, "message:stream", {messageId, threadId, offset, text: step.text, runProgress});
    } else if ("stage" in step) {
      const {stage, etaMs} = step;
      active.stage = stage === null ? undefined : {stage, at, etaMs};
      emit(run, "message:stage", {messageId, threadId, stage, at, etaMs});
    } else if ("activity" in step) {
      active.activity = step.activity === null ? undefined : {label: step.activity, at};
      emit(run, "message:activity", {messageId, threadId, label: step.activity, at});
    } else {
      run.startsNewSection = true;
      if ("tool" in step) reply.tools = upsert(reply.tools, step.tool);
      else reply.agents = upsert(reply.agents, step.agent);
      emit(run, "message:update", {...reply, runProgress, roomRevision: run.room.revision});
    }
    notifyListeners(run, {
      order: runProgress,
      text: "text" in step ? step.text : "",
      toolsChanged: "tool" in step,
    });
  }

  function notifyListeners(run: Run, update: RunUpdate | undefined): void {
    for (const listener of run.listeners) listener(update);
  }

  /** Finishes a run and starts the next queued one in its thread. */
  function settle(run: Run, status: "complete" | "cancelled" | "error"): void {
    if (run.state === "finished") return;
    run.state = "finished";
    queued.delete(run);
    run.reply.status = status;
    run.reply.completedAt = new Date(core.now()).toISOString();
    run.order.sequence += 1;
    const order = {...run.order};
    emit(run, "message:update", {...run.reply, runProgress: order, roomRevision: run.room.revision});
    notifyListeners(run, {order, text: "", toolsChanged: true});
    notifyListeners(run, undefined);
    for (const listener of settleListeners) listener(run);
    projects.notifyChanged(run.room);
    const [next] = [...queued].filter(([other]) => other.reply.threadId === run.reply.threadId);
    if (!next) return;
    queued.delete(next[0]);
    void execute(...next);
  }

  /** Requests about a live run must carry its capability. Returns the key that encrypts the body. */
  function checkRoute(ctx: RequestContext, run: Run | undefined): "runs" | "service" {
    const capability = ctx.header(CAPABILITY_HEADER);
    if (capability === undefined && run?.state !== "live") return "service";
    if (capability === undefined || capability !== run?.capability)
      throw new HttpError(409, "This run is served elsewhere. Try again.", "run_route_unavailable");
    return "runs";
  }

  function byCapability(ctx: RequestContext, id: string): Run {
    const run = all.get(id);
    if (!run || ctx.header(CAPABILITY_HEADER) !== run.capability)
      throw new HttpError(403, "This run is not open to you.");
    projects.authorize(ctx, run.room.id);
    return run;
  }

  routes.get("/rooms/:room/run-route", (ctx, id) => {
    const {room} = projects.authorize(ctx, id);
    const target = RUN_BOUND_PATH.exec(ctx.query.get("path") ?? "");
    if (target?.[1] !== id) throw new HttpError(400, "This request belongs to no run.");
    const run = target[2] ? liveIn(target[2]) : all.get(ctx.query.get("runId") ?? "");
    if (run?.room !== room || run.state !== "live")
      throw new HttpError(404, "This request needs no route of its own.");
    return {runId: run.id, capability: run.capability};
  });
  routes.get("/rooms/:room/run-streams", (ctx, id) => {
    const {room} = projects.authorize(ctx, id);
    const expiresAt = core.now() + GRANT_TTL_MS;
    return {
      enabled: true,
      streams: live(room).map(({id: runId, capability}) => ({runId, capability, expiresAt})),
    };
  });
  routes.get("/runs/:run/stream", (ctx, id) => streamRun(core, byCapability(ctx, id), ctx.response));
  routes.get("/runs/:run/request-encryption", async (ctx, id) => {
    byCapability(ctx, id);
    return await encryption.runKeyRecord();
  });

  routes.post("/rooms/:room/cancel", async (ctx, id) => {
    const {room, member} = projects.authorize(ctx, id);
    const {messageId} = await ctx.body(z.strictObject({messageId: z.string()}));
    const run = all.get(messageId);
    if (run?.room !== room) throw new HttpError(404, "This response no longer exists.");
    checkRoute(ctx, run);
    if (member.role !== "owner" && run.prompt.authorId !== member.id)
      throw new HttpError(403, "Only the project’s owner or the person who asked can stop this response.");
    run.abortController.abort();
    settle(run, "cancelled");
    return {};
  });

  return {
    enqueue,
    checkRoute,
    find: (id: string) => all.get(id),
    live,
    liveIn,

    /** Listeners run before the snapshot that shows the finished run is broadcast. */
    onSettled: (listener: (run: Run) => void) => void settleListeners.push(listener),

    /** Pauses all runs until `release`. */
    hold(): void {
      gate ??= Promise.withResolvers<void>();
    },
    release(): void {
      gate?.resolve();
      gate = undefined;
    },
  };
});

function upsert<Entry extends {readonly id: string}>(existing: readonly Entry[] = [], entry: Entry): Entry[] {
  const known = existing.some(({id}) => id === entry.id);
  return known ? existing.map(other => (other.id === entry.id ? entry : other)) : [...existing, entry];
}
