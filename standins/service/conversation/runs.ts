import {setImmediate, setTimeout as sleep} from "node:timers/promises";
import {z} from "zod";
import type {ActiveRun, RunProgress} from "#shared/service/records.ts";
import {defineArea} from "../core.ts";
import {requestEncryption} from "../http/request-encryption.ts";
import {type Call, Refusal} from "../http/router.ts";
import {type Room, rooms} from "../projects/rooms.ts";
import type {StoredMessage, Subagent, ToolCall} from "./messages.ts";
import {streamRun} from "./run-stream.ts";

export const CAPABILITY_HEADER = "x-tobble-generation-capability";

const GRANT_LIFE_MS = 60_000;
const RUN_BOUND_PATH = /^\/api\/rooms\/([^/]+)\/(?:cancel|steer|threads\/([^/]+)\/questions\/[^/]+\/answer)$/;

/** One step of an agent's work. Tool calls and sub-agents are told again, whole, whenever they change. */
export type RunStep =
  | {readonly text: string}
  | {readonly tool: ToolCall}
  | {readonly agent: Subagent}
  | {readonly stage: string | null; readonly etaMs?: number}
  | {readonly activity: string | null};

/** What is sent along a run's own stream: the place in its order, and what is new. */
export interface RunNews {
  readonly order: RunProgress;
  readonly text: string;
  readonly toolsChanged: boolean;
}

export interface Run {
  /** Also the id of the reply that it writes. */
  readonly id: string;
  readonly room: Room;
  readonly prompt: StoredMessage;
  readonly reply: StoredMessage;
  readonly capability: string;
  readonly order: {-readonly [Field in keyof RunProgress]: RunProgress[Field]};
  readonly steers: StoredMessage[];
  readonly stopping: AbortController;
  readonly readers: Set<(news: RunNews | undefined) => void>;
  state: "queued" | "live" | "over";
  /** The next text begins a section of its own, since the agent did something in between. */
  isSectionOver: boolean;
  active: {-readonly [Field in keyof ActiveRun]: ActiveRun[Field]};
}

export type Agent = (run: Run) => AsyncGenerator<RunStep, void>;

/** The agents' runs: one at a time in each session, told to the windows as they go. */
export const runs = defineArea(core => {
  const {routes, sockets, settings} = core;
  const projects = rooms(core);
  const encryption = requestEncryption(core);
  const all = new Map<string, Run>();
  const waiting = new Map<Run, Agent>();
  let gate: PromiseWithResolvers<void> | undefined;

  const liveIn = (threadId: string) =>
    [...all.values()].find(run => run.reply.threadId === threadId && run.state === "live");
  const live = (room: Room) => [...all.values()].filter(run => run.room === room && run.state === "live");
  projects.describe(room => ({
    activeRuns: live(room).map(run => run.active),
    runStages: live(room).flatMap(({id, active}) =>
      active.stage ? [{messageId: id, stage: active.stage}] : [],
    ),
  }));

  const emit = (run: Run, event: string, payload: object) =>
    sockets.to(projects.channel(run.room)).emit(event, payload);

  /** Queues a run for a reply that is already in the transcript, and starts it when its session is free. */
  function request(room: Room, prompt: StoredMessage, reply: StoredMessage, agent: Agent): void {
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
      stopping: new AbortController(),
      readers: new Set(),
      state: "queued",
      isSectionOver: false,
      active: {messageId: reply.id, threadId: reply.threadId, steeringSupported: true},
    };
    all.set(run.id, run);
    if (liveIn(reply.threadId)) {
      waiting.set(run, agent);
      projects.changed(room);
    } else void work(run, agent);
  }

  async function work(run: Run, agent: Agent): Promise<void> {
    run.state = "live";
    run.reply.status = "streaming";
    const seen = {
      kind: "ai",
      runId: run.id,
      modelName: run.reply.authorName ?? "Lumora AI",
      emoji: "👀",
    } as const;
    run.prompt.reactions = [...(run.prompt.reactions ?? []), seen];
    projects.changed(run.room);
    try {
      for await (const step of agent(run)) {
        run.stopping.signal.throwIfAborted();
        apply(run, step);
        await pause(run, step);
      }
      run.reply.modelCompletedAt = new Date(core.now()).toISOString();
      settle(run, "complete");
    } catch {
      // The agent gave up, or the run was cancelled and is over already.
      settle(run, "error");
    }
  }

  async function pause(run: Run, step: RunStep): Promise<void> {
    const {signal} = run.stopping;
    await gate?.promise;
    const ms = settings.agentPace * ("text" in step ? 45 : 500);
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
      if (run.isSectionOver && offset > 0) reply.contentBreaks = [...(reply.contentBreaks ?? []), offset];
      run.isSectionOver = false;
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
      run.isSectionOver = true;
      if ("tool" in step) reply.tools = withEntry(reply.tools, step.tool);
      else reply.agents = withEntry(reply.agents, step.agent);
      emit(run, "message:update", {...reply, runProgress, roomRevision: run.room.revision});
    }
    tellReaders(run, {
      order: runProgress,
      text: "text" in step ? step.text : "",
      toolsChanged: "tool" in step,
    });
  }

  function tellReaders(run: Run, news: RunNews | undefined): void {
    for (const tell of run.readers) tell(news);
  }

  /** Ends a run for good; the next one of its session begins. */
  function settle(run: Run, status: "complete" | "cancelled" | "error"): void {
    if (run.state === "over") return;
    run.state = "over";
    waiting.delete(run);
    run.reply.status = status;
    run.reply.completedAt = new Date(core.now()).toISOString();
    run.order.sequence += 1;
    const order = {...run.order};
    emit(run, "message:update", {...run.reply, runProgress: order, roomRevision: run.room.revision});
    tellReaders(run, {order, text: "", toolsChanged: true});
    tellReaders(run, undefined);
    projects.changed(run.room);
    const [next] = [...waiting].filter(([other]) => other.reply.threadId === run.reply.threadId);
    if (!next) return;
    waiting.delete(next[0]);
    void work(...next);
  }

  /** The right that a request about a run must carry: while it is live, exactly the run's own. */
  function checkRoute(call: Call, run: Run | undefined): "runs" | "service" {
    const capability = call.header(CAPABILITY_HEADER);
    if (capability === undefined && run?.state !== "live") return "service";
    if (capability === undefined || capability !== run?.capability)
      throw new Refusal(409, "This run is served elsewhere. Try again.", "run_route_unavailable");
    return "runs";
  }

  function byCapability(call: Call, id: string): Run {
    const run = all.get(id);
    if (!run || call.header(CAPABILITY_HEADER) !== run.capability)
      throw new Refusal(403, "This run is not open to you.");
    projects.enter(call, run.room.id);
    return run;
  }

  routes.get("/rooms/:room/run-route", (call, id) => {
    const {room} = projects.enter(call, id);
    const target = RUN_BOUND_PATH.exec(call.query.get("path") ?? "");
    if (target?.[1] !== id) throw new Refusal(400, "This request belongs to no run.");
    const run = target[2] ? liveIn(target[2]) : all.get(call.query.get("runId") ?? "");
    if (run?.room !== room || run.state !== "live")
      throw new Refusal(404, "This request needs no route of its own.");
    return {runId: run.id, capability: run.capability};
  });
  routes.get("/rooms/:room/run-streams", (call, id) => {
    const {room} = projects.enter(call, id);
    const expiresAt = core.now() + GRANT_LIFE_MS;
    return {
      enabled: true,
      streams: live(room).map(({id: runId, capability}) => ({runId, capability, expiresAt})),
    };
  });
  routes.get("/runs/:run/stream", (call, id) => streamRun(byCapability(call, id), call.response));
  routes.get("/runs/:run/request-encryption", async (call, id) => {
    byCapability(call, id);
    return await encryption.runKeyRecord();
  });

  routes.post("/rooms/:room/cancel", async (call, id) => {
    const {room, member} = projects.enter(call, id);
    const {messageId} = await call.body(z.strictObject({messageId: z.string()}));
    const run = all.get(messageId);
    if (run?.room !== room) throw new Refusal(404, "This response no longer exists.");
    checkRoute(call, run);
    if (member.role !== "owner" && run.prompt.authorId !== member.id)
      throw new Refusal(403, "Only the project’s owner or the person who asked can stop this response.");
    run.stopping.abort();
    settle(run, "cancelled");
    return {};
  });

  return {
    request,
    checkRoute,
    find: (id: string) => all.get(id),
    live,
    liveIn,

    /** Keeps every agent from going on until `release`. */
    hold(): void {
      gate ??= Promise.withResolvers<void>();
    },
    release(): void {
      gate?.resolve();
      gate = undefined;
    },
  };
});

function withEntry<Entry extends {readonly id: string}>(held: readonly Entry[] = [], entry: Entry): Entry[] {
  const known = held.some(({id}) => id === entry.id);
  return known ? held.map(other => (other.id === entry.id ? entry : other)) : [...held, entry];
}
