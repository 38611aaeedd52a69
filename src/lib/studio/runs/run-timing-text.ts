import {fieldOf, isFiniteNumber} from "#shared/service/fields.ts";
import type {RunTraceSummary} from "#src/lib/service/telemetry/run-traces.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {formatTimingDuration} from "#src/lib/text/time.ts";

/** The time to the first text is worth showing only when the run went on for longer than this after it. */
const FIRST_TEXT_MIN_LEAD_MS = 2000;

const REPLY_TIMING_PHASES = Object.entries({
  queued: "Queued",
  workspace: "Workspace",
  repo: "Repo",
  start: "Start",
  acquire: "Acquire",
  sync: "Sync",
  attach: "Attach",
  model: "Model",
  run: "Run",
  laststep: "Last step",
  finish: "Finish",
});

/** Label and summary field, in display order. */
const RUN_TRACE_FIELDS = Object.entries({
  accept: "acceptMs",
  queue: "queueMs",
  dispatch: "dispatchMs",
  checkout: "checkoutMs",
  "checkout.qualification": "qualificationMs",
  "checkout.workspace": "workspaceResumeMs",
  "checkout.repository": "repositoryOpenMs",
  lease: "leaseMs",
  create: "createMs",
  vm: "vmMs",
  verify: "verifyMs",
  repo: "repoMs",
  "repo.fetch": "repoFetchMs",
  "repo.fetch.fb": "repoFetchFbMs",
  setup: "setupMs",
  start: "startMs",
  wake: "wakeMs",
  "epilogue.wait": "epilogueWaitMs",
  tunnel: "tunnelMs",
  "tunnel.rtt": "tunnelRttMs",
  sync: "syncMs",
  reconcile: "reconcileMs",
  advance: "advanceMs",
  touch: "touchMs",
  boot: "bootMs",
  primed: "primedMs",
  "first.exec": "firstExecMs",
  "git.start": "gitStartMs",
  "turn.start": "turnStartMs",
  model: "modelMs",
  tools: "toolsMs",
  wrapup: "wrapupMs",
  capture: "captureMs",
  teardown: "teardownMs",
  "index.update": "indexUpdateMs",
  epilogue: "epilogueMs",
  reset: "resetMs",
  publish: "publishMs",
  deliver: "deliverMs",
  ttfm: "ttfmMs",
  "server.to.upstream.attempt": "serverToUpstreamAttemptMs",
  "server.to.proxy.request": "serverToProxyRequestMs",
  "first.req.up": "firstReqUpMs",
  "first.req.hdr": "firstReqHdrMs",
  "first.req.fb": "firstReqFbMs",
  "first.reasoning": "firstReasoningMs",
  "first.delta": "firstDeltaMs",
  "first.text": "firstTextMs",
  "first.progress": "firstProgressMs",
  total: "totalMs",
  "total.server": "totalServerMs",
  "total.user": "totalUserMs",
  "first.user": "firstContentUserMs",
});

function finiteField(record: unknown, name: string): number | undefined {
  const value = fieldOf(record, name);
  return isFiniteNumber(value) ? value : undefined;
}

/** "Queued 0.2s · Model 3.4s · Total 12s", or "" without a total. */
export function formatReplyTiming(summary: RunTraceSummary): string {
  const totalMs = finiteField(summary, "totalMs");
  if (totalMs === undefined) return "";
  const phases = fieldOf(summary, "phases");
  const durations = new Map(REPLY_TIMING_PHASES.map(([phase, label]) => [label, finiteField(phases, phase)]));
  const firstTextMs = finiteField(summary, "firstTextMs") ?? totalMs;
  if (totalMs - firstTextMs > FIRST_TEXT_MIN_LEAD_MS) durations.set("First text", firstTextMs);
  durations.set("Total", totalMs);
  return [...durations]
    .flatMap(([label, ms]) => (ms === undefined ? [] : `${label} ${formatTimingDuration(ms)}`))
    .join(" · ");
}

/** One line per measured field, then the counts. */
export function formatRunTrace(summary: RunTraceSummary): string {
  const lines = RUN_TRACE_FIELDS.flatMap(([label, field]) => {
    const ms = finiteField(summary, field);
    return ms === undefined ? [] : `${label} ${Math.round(ms)} ms`;
  });
  const count = (field: string, noun: string) => countText(finiteField(summary, field) ?? 0, noun);
  const counts = [count("requests", "model request"), count("toolSteps", "tool step")];
  if (fieldOf(summary, "overlap") === true) counts.push("overlapping runs");
  return [...lines, counts.join(", ")].join("\n");
}
