import {z} from "zod";
import {accounts} from "../accounts/accounts.ts";
import {defineArea} from "../core.ts";
import {Refusal} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {messages} from "./messages.ts";
import {runs} from "./runs.ts";

const MAX_IDS = 50;
const measured = z.int().min(0).max(900_000);

/** How long people waited for replies, and what operators may see of each run. */
export const telemetry = defineArea(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const transcript = messages(core);
  const agentRuns = runs(core);

  routes.post("/rooms/:room/messages/:message/timing", async (call, id, messageId) => {
    transcript.find(projects.enter(call, id).room, messageId);
    await call.body(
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

  routes.get("/account/operator", call => {
    people.caller(call);
    return {traces: settings.operator};
  });

  routes.get("/operator/run-traces", call => {
    people.caller(call);
    const ids = (call.query.get("ids") ?? "").split(",");
    if (!settings.operator) throw new Refusal(403, "Only operators can see run traces.");
    if (ids.length > MAX_IDS) throw new Refusal(400, "Ask for at most 50 runs at a time.");
    return {traces: ids.flatMap(runId => traceOf(runId))};
  });

  function traceOf(runId: string): object[] {
    const reply = agentRuns.find(runId)?.reply;
    if (!reply?.completedAt) return [];
    const totalMs = Date.parse(reply.completedAt) - Date.parse(reply.createdAt);
    const toolSteps = reply.tools?.length ?? 0;
    return [{runId, summary: {totalMs, phases: {run: totalMs}, requests: toolSteps + 1, toolSteps}}];
  }
});
