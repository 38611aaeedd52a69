/*
 * Checks the latency reports that clients send and computes run traces from the transcript's
 * replies. Every route authenticates first, either through the room or through the account.
 * Nothing is stored here: traces are derived anew on each request.
 */
import {z} from "zod";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {messages} from "./messages.ts";
import {runs} from "./runs.ts";

const MAX_IDS = 50;
/**
 * Durations in whole milliseconds, up to 15 minutes.
 */
const measured = z.int().min(0).max(900_000);

/** Reply latency reports, and run traces for operators. */
export const telemetry = defineModule(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const transcript = messages(core);
  const agentRuns = runs(core);

  routes.post("/rooms/:room/messages/:message/timing", async (ctx, id, messageId) => {
    transcript.find(projects.authorize(ctx, id).room, messageId);
    // The body is parsed only to reject malformed reports; the values are not kept.
    await ctx.body(
      z.strictObject({
        v: z.literal(1),
        pressToRequestMs: measured,
        requestToResponseMs: measured,
        pressToFirstContentMs: measured.optional(),
        pressToFinalMs: measured,
      }),
    );
    return {};
  });

  routes.get("/account/operator", ctx => {
    people.authenticate(ctx);
    return {traces: settings.operator};
  });

  routes.get("/operator/run-traces", ctx => {
    people.authenticate(ctx);
    const ids = (ctx.query.get("ids") ?? "").split(",");
    if (!settings.operator) throw new HttpError(403, "Only operators can see run traces.");
    if (ids.length > MAX_IDS) throw new HttpError(400, "Ask for at most 50 runs at a time.");
    // Unknown and unfinished runs contribute an empty array, so the result can be shorter than the
    // list of ids.
    return {traces: ids.flatMap(runId => traceOf(runId))};
  });

  function traceOf(runId: string): object[] {
    const reply = agentRuns.find(runId)?.reply;
    if (!reply?.completedAt) return [];
    const totalMs = Date.parse(reply.completedAt) - Date.parse(reply.createdAt);
    const toolSteps = reply.tools?.length ?? 0;
    // A reply created at 10:00:00 and completed at 10:00:12 with two tools gives a `totalMs` of
    // 12000, 2 `toolSteps` and 3 `requests`.
    return [{runId, summary: {totalMs, phases: {run: totalMs}, requests: toolSteps + 1, toolSteps}}];
  }
});
