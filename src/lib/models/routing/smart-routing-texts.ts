/*
 * Builds the sentences that describe smart routing to the user. The caption and the tool detail
 * both take their focus wording from `visibleFocus`, so they cannot disagree about the same
 * inputs. The caption first rules out a switch that is off and a router that is unavailable; the
 * detail makes no such checks of its own and falls back on the "unknown" wording when no report
 * matches.
 */
import type {DecisionSelection} from "./decision-scope.ts";
import {enabledStatus, type MaybeDecisionStatus, type SelectedFocus} from "./decision-status.ts";
import type {DecisionFocus} from "./status-cache.ts";

export const DISCLOSURE = "Sends a redacted request summary to Vantry.";

type EffectiveFocus = SelectedFocus["effectiveFocus"];

const FOCUS_CAPTIONS: Readonly<Record<EffectiveFocus, string>> = {
  enforce: "Maro can check default tool dispatch for this model choice.",
  shadow: "Selected model focus is recorded only (shadow).",
  off: "Tool focus is off for this model choice.",
  unknown: "Selected model tool support is unknown.",
};

const FOCUS_DETAILS: Readonly<Record<EffectiveFocus, string>> = {
  enforce: "This server reports qualified support for this model’s default tool dispatch.",
  shadow: "Per-step focus for this model is recorded only (shadow). Maro does not narrow its default tools.",
  off: "Tool focus is off for this model choice.",
  unknown:
    "Tool support for the selected model is unknown. This server has not reported exact model and engine-variant support.",
};

/** Claims enforcement only for the reported harness and model, and only while the router is really at work. */
function visibleFocus(status: MaybeDecisionStatus, focus: DecisionFocus | undefined): EffectiveFocus {
  const reported = status?.selectedFocus;
  // A missing status or focus also ends here. A report for another harness or model says nothing
  // about this one.
  if (!reported || reported.requestedHarness !== focus?.harness || reported.requestedModel !== focus.modelId)
    return "unknown";
  const canEnforce =
    status.enabled &&
    status.available &&
    status.backend === "maro" &&
    status.userSetting === "on" &&
    status.modes.focus !== "off";
  // Only "enforce" is downgraded: with the account's switch "off" it becomes "unknown", while a
  // reported "shadow" passes unchanged.
  return reported.effectiveFocus === "enforce" && !canEnforce ? "unknown" : reported.effectiveFocus;
}

function modelSentence(selection: DecisionSelection | undefined): string {
  if (!selection?.modelId) return "Maro chooses the model when the model menu is on Maro · Auto.";
  return selection.autoModel ? "Maro chooses the model for each task." : "Your selected model is used here.";
}

export function smartRoutingCaption(
  status: MaybeDecisionStatus,
  value: boolean,
  selection?: DecisionSelection,
  focus?: DecisionFocus,
): string {
  if (!value) return "Off. Every request uses your exact settings.";
  // A null status, a disabled router and one without any coverage all end here too, since
  // `enabledStatus` returns undefined for them.
  if (!enabledStatus(status)?.available)
    return "Maro is unavailable right now. Your exact settings are used.";
  return `${modelSentence(selection)} ${FOCUS_CAPTIONS[visibleFocus(status, focus)]} ${DISCLOSURE}`;
}

export const toolFocusDetail = (status: MaybeDecisionStatus, focus?: DecisionFocus): string =>
  `${FOCUS_DETAILS[visibleFocus(status, focus)]} Shell commands can still write files.`;
