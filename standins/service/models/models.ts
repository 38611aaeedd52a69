/*
 * Answers which models, harnesses and effort levels can be chosen, and checks a message's choice
 * against the same rules. The options route hands out a capability revision, a hash of the
 * harness, model and current effort levels, and a client sends it back with the chosen effort. The
 * validate method computes the hash again and compares, so no issued revisions are stored. The
 * list of levels is the only state that changes here.
 */
import {createHash} from "node:crypto";
import {accounts} from "../accounts/accounts.ts";
import {defineModule} from "../core.ts";
import {HttpError} from "../http/router.ts";
import {rooms} from "../projects/rooms.ts";
import {canRun, findHarness, findModel, HARNESSES, MODELS, type Model} from "./catalog.ts";

/** The model settings that a message requests for its reply. */
export interface RunSettings {
  readonly modelId: string;
  readonly harnessId: string;
  readonly options?: {readonly effort: string; readonly capabilityRevision: string} | undefined;
}

/** Serves the catalog of models, harnesses and effort levels, and validates messages against it. */
export const models = defineModule(core => {
  const {routes, settings} = core;
  const people = accounts(core);
  let levels: readonly string[] = ["low", "medium", "high", "xhigh"];
  rooms(core).extendSnapshot(() => ({models: MODELS, agentMode: settings.agentMode}));

  // A model without the agent capability has no levels, so validate refuses an effort for it
  // whatever its value.
  const effortsOf = (model: Model) => (model.capability === "agent" ? levels : []);

  /** Fingerprints the effort choices of a harness and model, so that stale ones are rejected. */
  const revisionOf = (harnessId: string, model: Model) =>
    `sha256:${createHash("sha256")
      .update(JSON.stringify([harnessId, model.id, effortsOf(model)]))
      .digest("hex")}`;

  routes.get("/health", () => ({agentMode: settings.agentMode}));
  routes.get("/models", ctx => {
    people.authenticate(ctx);
    return {models: MODELS, status: "ready"};
  });
  routes.get("/harnesses", ctx => {
    people.authenticate(ctx);
    // The protocol is left out of this list and reported by the options route instead.
    const harnesses = HARNESSES.map(({protocol: _, ...harness}) => ({...harness, available: true}));
    return {switchingEnabled: true, harnesses};
  });
  routes.get("/harnesses/:harness/options", (ctx, id) => {
    people.authenticate(ctx);
    const harness = findHarness(id);
    const requestedModelId = ctx.query.get("modelId") ?? "";
    const model = findModel(requestedModelId);
    if (!harness || !model) throw new HttpError(404, "There are no options for this harness and model.");
    // An unknown harness or model is a 404, but a known pair that cannot run gets a normal answer
    // with no choices and a reason to display.
    const available = canRun(id, model);
    return {
      harnessId: id,
      harnessVersion: harness.version,
      requestedModelId,
      modelId: model.id,
      routeId: "openrouter",
      protocol: harness.protocol,
      capabilityRevision: revisionOf(id, model),
      available,
      effort: {
        choices: available ? effortsOf(model) : [],
        mandatory: false,
        defaultLabel: "Engine default",
        disabledReason: available ? undefined : "This engine cannot run the chosen model.",
      },
    };
  });

  return {
    effortsOf,

    /** Returns the requested model, or throws if the settings cannot run. */
    validate({modelId, harnessId, options}: RunSettings): Model {
      const model = findModel(modelId);
      if (!model || !canRun(harnessId, model))
        throw new HttpError(422, "This model is not available here. Choose another one.");
      // The revision is compared before the effort, so a client with an outdated list is told to
      // choose again. After the levels shrink to "low" alone, "high" with the old revision gives
      // 409; with the current revision it gives 422.
      if (options && options.capabilityRevision !== revisionOf(harnessId, model))
        throw new HttpError(409, "The effort options have changed. Choose the effort again.");
      if (options && !effortsOf(model).includes(options.effort))
        throw new HttpError(422, "This effort is not available for this model.");
      return model;
    },

    /** The fields of a reply that identify its engine. */
    engine(harnessId: string, model: Model) {
      // The order decides: preview mode or an unknown harness wins over the model's capability,
      // and a chat model is reported without a harness even if one was requested.
      const harness = findHarness(harnessId);
      if (settings.agentMode === "preview" || !harness) return {executionMode: "preview"};
      if (model.capability === "chat") return {executionMode: "chat"};
      return {executionMode: "coding", harness: {id: harness.id, version: harness.version}};
    },

    /** Changes the offered effort levels, which makes every capability revision stale. */
    setEffortLevels(next: readonly string[]): void {
      // Choices and revisions are computed from this list on demand, so replacing it is enough and
      // no cache needs clearing.
      levels = next;
    },
  };
});
