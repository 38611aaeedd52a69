/** What the router is asked to decide for a message. */
import type {ModelInfo} from "#shared/service/records.ts";
import {EFFORT_LABELS, type EffortChoice} from "../effort/effort-levels.ts";
import type {HarnessOptions} from "../effort/effort-options.ts";
import type {HarnessId} from "../harness/harness-catalog.ts";
import {coverageOf, enabledStatus, type MaybeDecisionStatus} from "./decision-status.ts";

const AUTO_EFFORT_LABEL = "Auto effort";

/** Added to the body of a message to the AI. A preference with neither field is represented by undefined. */
export interface RoutingPreference {
  readonly routing?: "auto" | "off";
  readonly effortAuto?: true;
}

/** Shown in the transcript while the router decides on a message that is being sent. */
export interface AdmissionRequest {
  readonly clientId: string;
  readonly threadId: string;
  readonly createdAt: string;
  readonly kind: "model" | "effort";
}

/** Whether the router covers the choice of model for this harness, or for chat with a chat-only model. */
export function isAutoRouteActive(
  status: MaybeDecisionStatus,
  harness: HarnessId,
  model: ModelInfo | undefined,
): boolean {
  return coverageOf(status, model?.capability === "chat" ? "chat" : harness)?.route === "active";
}

/** The name of the effort choice "default". */
export function autoEffortLabel(
  status: MaybeDecisionStatus,
  smartOn: boolean,
  harness: HarnessId,
  options: HarnessOptions | undefined,
): string {
  const isCovered = coverageOf(status, harness)?.effort === "active";
  return smartOn && isCovered && options?.effort.choices.length ? AUTO_EFFORT_LABEL : EFFORT_LABELS.default;
}

export function toRoutingPreference(
  routing: RoutingPreference["routing"],
  effortAuto: boolean | undefined,
): RoutingPreference | undefined {
  return routing || effortAuto ? {...(routing && {routing}), ...(effortAuto && {effortAuto})} : undefined;
}

interface RoutingInputs {
  readonly autoActive: boolean;
  readonly smartOn: boolean;
  readonly effort: EffortChoice;
  /** The result of `autoEffortLabel`. */
  readonly effortLabel: string;
}

export function routingPreferenceFor(inputs: RoutingInputs): RoutingPreference | undefined {
  const {autoActive, smartOn, effort, effortLabel} = inputs;
  const withoutAuto = smartOn ? undefined : "off";
  return toRoutingPreference(
    autoActive ? "auto" : withoutAuto,
    smartOn && effort === "default" && effortLabel === AUTO_EFFORT_LABEL,
  );
}

/** What the user will be waiting for while the service admits the message. */
export function pendingDecisionKind(
  status: MaybeDecisionStatus,
  preference: RoutingPreference | undefined,
): AdmissionRequest["kind"] | undefined {
  if (!enabledStatus(status)?.available || status?.backend !== "maro") return undefined;
  if (preference?.routing === "auto") return "model";
  return preference?.effortAuto ? "effort" : undefined;
}
