/*
 * Chooses a model and effort for a request and records the choice as receipts for its reply.
 * `admit` validates the request, lets `route` choose and stores the record under the reply's id.
 * When the run settles, `checkResult` looks up that record and, after a delay, adds a receipt for
 * the completion check and puts the verdict on the reply. The endpoints for receipts and feedback
 * read the same records, so they answer 404 for a reply that was not routed.
 */
import {createHash} from "node:crypto";
import {z} from "zod";
import {accounts, type User} from "../accounts/accounts.ts";
import type {StoredMessage} from "../conversation/messages.ts";
import type {Run} from "../conversation/run-types.ts";
import {runs} from "../conversation/runs.ts";
import {defineModule} from "../core.ts";
import {HttpError, type RequestContext} from "../http/router.ts";
import {type RoomAccess, rooms} from "../projects/rooms.ts";
import {canRun, findHarness, findModel, HARNESSES, type Model} from "./catalog.ts";
import {models, type RunSettings} from "./models.ts";
import {assessRequest, checkCompletion, focusPathOf} from "./router-policy.ts";
import {meterRun} from "./usage.ts";

const DECISION_USD = 0.0004;
const KEPT_CONFIDENCE = 0.78;
const CHECK_DELAY_MS = 1200;
const ROUTER_MODEL = "maro-1";

const feedbackBody = z.strictObject({
  kind: z.enum(["left_auto", "endorsed_choice", "asked_to_verify"]),
  receiptId: z.string(),
  value: z.string().optional(),
});

interface RoutedRequest extends RunSettings {
  readonly content: string;
  readonly routing?: "auto" | "off" | undefined;
  readonly effortAuto?: true | undefined;
}

interface Choice {
  readonly id: string;
  readonly summary: string;
  readonly probability: number;
  readonly fallback?: string;
}

/** The router covers every harness but Codex. */
const coverageOf = (harnessId: string) => {
  // `route` reads this mode, so a Codex request keeps its usual model and the effort it asked for.
  const mode = harnessId === "codex" ? "off" : "active";
  return {route: mode, effort: mode, completion: "active", focus: "shadow", chips: true, reviewChips: true};
};

/**
 * Describes the harness and model named in the query, or gives undefined if the harness is unknown
 * or no model is named.
 */
function selectedFocus({query}: RequestContext, isOn: boolean) {
  const harness = findHarness(query.get("focusHarness"));
  const requestedModel = query.get("focusModel");
  if (!harness || !requestedModel) return undefined;
  const model = findModel(requestedModel);
  // With the switch off, the reason is the preference, even for a known model. With it on, this
  // answer is for a model that the catalog lacks.
  const unqualified = isOn
    ? {eligible: null, reason: "canonical_unknown", effectiveFocus: "unknown"}
    : {eligible: null, reason: "preference_off", effectiveFocus: "off"};
  // The requested model is echoed as sent, while the canonical one has aliases resolved. The
  // digest depends on the harness id alone, so it is equal for different models.
  return {
    requestedHarness: harness.id,
    requestedModel,
    canonicalModel: model?.slug ?? null,
    variant: "default",
    protocolVariant: harness.protocol,
    toolSetDigest: createHash("sha256").update(harness.id).digest("hex"),
    ...(isOn && model ? {eligible: true, reason: "qualified", effectiveFocus: "enforce"} : unqualified),
  };
}

/** The Maro router: its status and switch, a decision with receipts on each routed reply, and feedback. */
export const decisions = defineModule(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  const projects = rooms(core);
  const catalog = models(core);
  const switchedOff = new Set<User["id"]>();
  const feedback: z.infer<typeof feedbackBody>[] = [];
  // Filled by `admit` and read when the run settles and by the endpoints.
  const routed = new Map<StoredMessage["id"], NonNullable<ReturnType<typeof route>["record"]>>();

  // Builds a receipt's event for either point. The chosen option is its one candidate, and the
  // details are spread last into `x`.
  function eventFor(point: string, {id, summary, probability, fallback}: Choice, details: object) {
    return {
      schemaVersion: 1,
      id: core.id("receipt"),
      result: {kind: "selected", candidateId: id},
      candidates: [{id, summary}],
      validation: "accepted",
      fallback,
      selectedProbability: probability,
      x: {
        point,
        mode: "active",
        holdout: false,
        policy: "policy-7",
        questionSet: `${point}-3`,
        maroModel: ROUTER_MODEL,
        call: {latencyMs: 412, costUsd: DECISION_USD},
        ...details,
      },
    };
  }

  /** Follows the message's own preference rather than the account's switch, so a retry routes like the original. */
  function route({room, member}: RoomAccess, request: RoutedRequest, usual: Model) {
    const {content, harnessId, routing, effortAuto, options} = request;
    const isCovered = coverageOf(harnessId).route === "active" && usual.capability === "agent";
    // Automatic effort alone is enough to enter, even if the model is not to be routed. An early
    // return has no record, so the reply gets no receipts and no completion check.
    if (!isCovered || !(routing === "auto" || effortAuto)) return {model: usual, effort: options?.effort};

    const assessment = assessRequest(content);
    const isModelRoute = routing === "auto";
    // The usual model stays if there is no assessment or the harness cannot run the assessed
    // model.
    const model =
      isModelRoute && assessment && canRun(harnessId, assessment.model) ? assessment.model : usual;
    // Looked up among the efforts of the model chosen above, so this must follow that choice. A
    // level which that model lacks gives undefined rather than an unsupported effort.
    const effort = effortAuto
      ? catalog.effortsOf(model).find(level => level === assessment?.effort)
      : options?.effort;
    // If both model and effort are automatic, one receipt at the point "route" covers them, and
    // the effort appears under `applied`.
    const point = isModelRoute ? "route" : "effort";
    // Models are compared by identity. At the point "effort", finding a level counts as a change,
    // even if it equals the requested one.
    const changed = isModelRoute ? model !== usual : effort !== undefined;
    // Without an assessment nothing was judged, and the kept choice is reported with 0.78.
    const p = assessment?.confidence ?? KEPT_CONFIDENCE;
    const requested = {modelId: usual.id, modelName: usual.name, effort: options?.effort ?? "default"};
    const choice = isModelRoute
      ? {id: model.id, summary: model.name, fallback: usual.name}
      : {id: effort ?? "default", summary: `${effort ?? "default"} effort`, fallback: "default effort"};
    const applied = {changed, route: {modelId: model.id, modelName: model.name, effort}};
    const decision = {
      v: 1,
      receipts: true,
      route: {
        point,
        outcome: changed ? "changed" : "kept",
        p,
        requestedModelId: requested.modelId,
        requestedEffort: requested.effort,
      },
    };
    const event = eventFor(point, {...choice, probability: p}, {requested, applied});
    // The stored record holds this same array, so the receipt that `checkResult` pushes later
    // shows up in it.
    const receipts: {event: typeof event; [field: string]: unknown}[] = [
      {event, judged: assessment?.summary},
    ];
    return {model, effort, record: {room, requesterName: member.name, decision, receipts}};
  }

  function checkResult({room, prompt, reply}: Run): void {
    const record = routed.get(reply.id);
    // Skips replies that were not routed and those that did not end as complete.
    if (!record || reply.status !== "complete") return;
    const announce = (phase: string) =>
      core.sockets
        .to(projects.channel(room))
        .emit("decision:activity", {messageId: reply.id, point: "completion", phase});
    const finish = () => {
      const completion = checkCompletion(prompt.content, reply);
      const {verdict} = completion;
      const choice = {id: verdict, summary: verdict.replace("_", " "), probability: 0.91};
      const modelUsd = meterRun(prompt, reply).actualCostUSD;
      record.receipts.push({
        event: eventFor("completion", choice, {applied: {changed: false, verdict}}),
        outcome: {verdict, modelUsd, maroUsd: 2 * DECISION_USD, basis: "observed"},
        focusPath: focusPathOf(reply),
      });
      // Set before the room is notified, so that a client that reads the reply on that notice
      // finds the verdict. It is a new object, and the decision in the record stays without one.
      reply.decision = {...record.decision, completion};
      projects.notifyChanged(room);
      announce("end");
    };
    announce("start");
    // The delay scales with the pace: at 0.5 it is 600 ms. Because of `unref`, a waiting check
    // does not keep the process alive.
    setTimeout(finish, settings.agentPace * CHECK_DELAY_MS).unref();
  }
  runs(core).onSettled(checkResult);

  function recordOf(ctx: RequestContext, roomId: string, messageId: string) {
    const {room} = projects.authorize(ctx, roomId);
    const record = routed.get(messageId);
    // Covers both an unknown reply and one of another room, so access to one room does not open
    // the records of another, and the answer is the same for both.
    if (record?.room !== room) throw new HttpError(404, "No decisions were recorded for this reply.");
    return record;
  }

  routes.get("/decisions/status", ctx => {
    // The set holds those who opted out, so an account that never chose is on.
    const isOn = !switchedOff.has(people.authenticate(ctx).id);
    return {
      enabled: true,
      available: true,
      backend: "maro",
      modes: {route: "active", effort: "active", focus: "active", completion: "active"},
      userSetting: isOn ? "on" : "off",
      coverage: Object.fromEntries(HARNESSES.map(({id}) => [id, coverageOf(id)])),
      overrides: "loaded",
      model: ROUTER_MODEL,
      registry: {version: "1", fresh: true, unmatchedPopular: 0},
      selectedFocus: selectedFocus(ctx, isOn),
    };
  });
  routes.post("/decisions/preference", async ctx => {
    const {id} = people.authenticate(ctx);
    const {smartRouting} = await ctx.body(z.strictObject({smartRouting: z.boolean()}));
    if (smartRouting) switchedOff.delete(id);
    else switchedOff.add(id);
    return {};
  });
  routes.get("/rooms/:room/messages/:message/decisions", (ctx, roomId, messageId) => {
    const {receipts, requesterName} = recordOf(ctx, roomId, messageId);
    // The name is stored once per record and copied onto each receipt here.
    return {receipts: receipts.map(receipt => ({...receipt, requesterName}))};
  });
  routes.post("/rooms/:room/messages/:message/decisions/feedback", async (ctx, roomId, messageId) => {
    const {receipts} = recordOf(ctx, roomId, messageId);
    const body = await ctx.body(feedbackBody);
    // The receipt must belong to the reply in the path, so an id from another reply gets a 404.
    if (!receipts.some(({event}) => event.id === body.receiptId))
      throw new HttpError(404, "This decision no longer exists.");
    feedback.push(body);
    return {};
  });

  return {
    /** All accepted feedback, oldest first. */
    feedback,

    /** Chooses the model and effort for a request, and returns the reply fields that record the choice. */
    admit(access: RoomAccess, replyId: string, request: RoutedRequest) {
      // The model from validation is the usual one, which `route` keeps if it does not choose
      // another.
      const {model, effort, record} = route(access, request, catalog.validate(request));
      if (record) routed.set(replyId, record);
      // The engine's fields are made for the routed model, not the requested one, and being spread
      // last they win over fields of the same name.
      return {
        id: replyId,
        authorName: model.name,
        modelId: model.id,
        acceptedEffort: effort,
        decision: record?.decision,
        ...catalog.engine(request.harnessId, model),
      };
    },
  };
});
