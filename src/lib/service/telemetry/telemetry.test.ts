import {expect, test, vi} from "vitest";
import type {Message} from "#shared/service/records.ts";
import {type AskLatencyReport, createAskLatency} from "./ask-latency.ts";
import {createRunTraces, type TraceRequest} from "./run-traces.ts";

const SENT_AT = Date.parse("2026-01-01T12:00:00.000Z");
const asked = {askAgent: true, threadId: "t", clientId: "c", content: "Hello"};

function reply(change: Partial<Message> = {}): Message {
  return {
    id: "reply",
    threadId: "t",
    role: "assistant",
    content: "",
    status: "streaming",
    createdAt: new Date(SENT_AT + 100).toISOString(),
    ...change,
  };
}

/** A probe with a manual clock and synchronous animation frames. */
function openProbe() {
  let time = 1_000;
  let event: {type: string; timeStamp: number} | undefined;
  const reports: AskLatencyReport[] = [];
  const latency = createAskLatency({
    now: () => time,
    wallClock: () => SENT_AT + time,
    inputEvent: () => event,
    nextFrame: callback => callback(),
  });
  return {
    reports,
    at: (ms: number) => {
      time = ms;
    },
    handling: (type: string, timeStamp: number) => {
      event = {type, timeStamp};
    },
    ask: (body: unknown = asked, method = "POST", path = "/rooms/r%20oom/messages") =>
      latency.startAskLatencyProbe(path, method, body),
    show: (message: Message) => latency.reportAskLatency("r oom", message, report => reports.push(report)),
  };
}
const userMessage = {role: "user", createdAt: new Date(SENT_AT).toISOString()};

test("times an exchange from the key press to the end of the reply and reports it once", () => {
  const probe = openProbe();
  probe.handling("keydown", 960.4);
  const answered = probe.ask();
  probe.at(1_200);
  answered?.(userMessage);
  probe.show(reply());
  probe.at(1_500);
  probe.show(reply({content: "Hi"}));
  probe.at(2_000_000);
  probe.show(reply({content: "Hi!", status: "complete"}));
  probe.show(reply({content: "Hi!", status: "complete"}));
  expect(probe.reports).toEqual([
    {
      v: 1,
      pressToRequestMs: 40,
      requestToResponseMs: 200,
      pressToFirstContentMs: 540,
      pressToFinalMs: 900_000,
    },
  ]);
});

test("falls back to the request time without an input event, and reports no first text for an empty reply", () => {
  const probe = openProbe();
  probe.handling("keydown", -10_000);
  probe.ask()?.(userMessage);
  probe.at(1_300);
  probe.show(reply({status: "error"}));
  expect(probe.reports).toEqual([{v: 1, pressToRequestMs: 0, requestToResponseMs: 0, pressToFinalMs: 300}]);
});

test.each([
  ["another thread", {threadId: "other"}],
  ["a copied conversation", {origin: {tool: "codex" as const, sessionId: "s", importedAt: ""}}],
  ["a reply that came much later", {createdAt: new Date(SENT_AT + 2_500).toISOString()}],
  ["a reply that predates the message", {createdAt: new Date(SENT_AT - 1).toISOString()}],
  ["a person's message", {role: "user" as const}],
])("reports nothing for %s", (_, change) => {
  const probe = openProbe();
  probe.ask()?.(userMessage);
  probe.show(reply({status: "complete", ...change}));
  expect(probe.reports).toEqual([]);
});

test("times only messages to agents, at most sixteen at a time", () => {
  const probe = openProbe();
  for (const body of [null, "text", {...asked, askAgent: false}, {...asked, clientId: 1}])
    expect(probe.ask(body)).toBeUndefined();
  expect(probe.ask(asked, "post")).toBeUndefined();
  expect(probe.ask(asked, "POST", "/rooms/r/messages/m")).toBeUndefined();
  expect(probe.ask(asked, "POST", "/rooms/%E0%A4%A/messages")).toBeUndefined();

  for (let index = 0; index < 17; index++) probe.ask({...asked, threadId: `t${index}`})?.(userMessage);
  for (let index = 0; index < 17; index++)
    probe.show(reply({id: `reply${index}`, threadId: `t${index}`, status: "complete"}));
  expect(probe.reports).toHaveLength(16);
});

/** A fake trace service with manual timers. */
function openTraces(summaries: Readonly<Record<string, object>>) {
  const waits: {ms: number; end: () => void}[] = [];
  const get = vi.fn<TraceRequest>(async path => {
    const ids = new URL(path, "https://lumora.test").searchParams.get("ids")?.split(",") ?? [];
    return {traces: ids.flatMap(runId => (runId in summaries ? [{runId, summary: summaries[runId]}] : []))};
  });
  const traces = createRunTraces({
    wait: ms => new Promise(end => waits.push({ms, end})),
  });
  /** Fires the next timer, which may be scheduled a few microtasks later. */
  const endWait = async () => {
    while (!waits.length) await Promise.resolve();
    const wait = waits.shift();
    wait?.end();
    return wait?.ms;
  };
  return {...traces, get, endWait};
}

test("batches summary requests by fifty and caches them", async () => {
  const {loadRunTraceSummaries, runTraceSummary, get, endWait} = openTraces({r0: {total: 1}});
  const loads = Array.from({length: 120}, (_, index) => loadRunTraceSummaries([`r${index}`], "token", get));
  expect(await endWait()).toBe(30);
  await Promise.all(loads);
  expect(get.mock.calls.map(([path]) => path.split(",").length)).toEqual([50, 50, 20]);
  expect(await runTraceSummary("r0", "token", get)).toEqual({total: 1});
  expect(await runTraceSummary("r1", "token", get)).toBeUndefined();
  expect(get).toHaveBeenCalledTimes(3);
});

test("retries the trace of a run that has just ended", async () => {
  const summaries: Record<string, object> = {};
  const {runTraceSummary, get, endWait} = openTraces(summaries);
  const found = runTraceSummary("run", "token", get, true);
  expect([await endWait(), await endWait()]).toEqual([1_500, 30]);
  expect(await endWait()).toBe(4_000);
  expect(get).toHaveBeenCalledOnce();
  summaries.run = {total: 2};
  expect(await endWait()).toBe(30);
  expect(await found).toEqual({total: 2});
});

test("checks trace access once per account and treats a failure as no access", async () => {
  const {operatorAccess} = createRunTraces();
  const get = vi.fn<TraceRequest>(async () => ({traces: true}));
  expect([await operatorAccess("a", get), await operatorAccess("a", get)]).toEqual([true, true]);
  expect(get.mock.calls).toEqual([["/account/operator", "a"]]);
  expect(await operatorAccess("b", () => Promise.reject(new Error()))).toBe(false);
});
