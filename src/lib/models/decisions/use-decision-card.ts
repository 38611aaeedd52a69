/** The data and the actions of an open decision card. */

import {useState} from "react";
import type {Message, ModelInfo} from "#shared/service/records.ts";
import {api, apiPath, errorStatus} from "#src/lib/service/api.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {stored} from "#src/lib/storage/preferences.ts";
import {MODELS_TIMEOUT_MS} from "../catalog-polling.ts";
import {EMPTY_HARNESS_CATALOG, isHarnessId} from "../harness/harness-catalog.ts";
import {savedHarnessProblem} from "../harness/harness-rules.ts";
import {fetchHarnessCatalog} from "../harness/use-harness-catalog.ts";
import {findModel, modelShortName} from "../model-names.ts";
import type {DecisionScope} from "../routing/decision-scope.ts";
import {MODEL_PREFERENCE} from "../routing/model-choice.ts";
import {receiptIdAt} from "./card-texts.ts";
import {effortLabel} from "./chip-info.ts";
import {requestCompose, requestPin} from "./composer-actions.ts";
import {type DecisionReceipt, parseDecisionReceipts} from "./receipts.ts";
import {type ReplyDecision, shownVerdict} from "./reply-decision.ts";

const VERIFY_REQUEST = "Please run the relevant tests and confirm the change works.";
/**
 * The type admits undefined so that the result of `shownVerdict` can be looked up directly.
 * Undefined is not a member, so a hidden verdict never leads to a request to verify.
 */
const DOUBTFUL_VERDICTS = new Set<string | undefined>(["failed_checks", "incomplete", "unverified"]);

const decisionsPath = (roomId: string, messageId: string) =>
  apiPath`/rooms/${roomId}/messages/${messageId}/decisions`;

interface ReceiptsState {
  /** "bad" is final, while "error" can be retried. */
  readonly status: "loading" | "ready" | "bad" | "error";
  /**
   * Can hold entries while the status is "loading", because a refresh keeps the earlier data.
   * Empty when there is no data.
   */
  readonly receipts: readonly DecisionReceipt[];
  readonly retry: () => void;
}

export function useReceipts({roomId, token}: DecisionScope, messageId: string): ReceiptsState {
  const {data, error, loading, refreshing, reload} = useResource(
    [roomId, token, messageId],
    async signal =>
      parseDecisionReceipts(await api(`${decisionsPath(roomId, messageId)}?shadow=1`, {token, signal})),
    {timeoutMs: MODELS_TIMEOUT_MS},
  );
  // The order matters. Loading comes first, so a retry hides the previous failure. The "bad" test
  // precedes the "ready" one because data marked as bad is still data. A 404 counts as final, and
  // any other failure without data can be retried.
  const statusOf = () => {
    if (loading || refreshing) return "loading";
    if (data?.bad || errorStatus(error) === 404) return "bad";
    return data ? "ready" : "error";
  };
  return {status: statusOf(), receipts: data?.entries ?? [], retry: reload};
}

interface CardInputs {
  readonly scope: DecisionScope;
  readonly message: Message;
  readonly decision: ReplyDecision | undefined;
  /** The project's models. Only these can be pinned. */
  readonly models: readonly ModelInfo[];
  readonly receipts: readonly DecisionReceipt[];
}

/**
 * Holds a model or an effort. `"effort" in pin` tells the two apart later, so a model choice must
 * not carry an `effort` key.
 */
type PinnableChoice = {readonly name: string} & ({readonly modelId: string} | {readonly effort: string});

/** The model or effort that the router switched to, if the composer could use it as it is set up now. */
function usePinnableChoice({scope, message, decision, models}: CardInputs): PinnableChoice | undefined {
  // Only a "changed" outcome offers something to pin. The decision has a single point, so at most
  // one of `model` and `effort` is set.
  const changed = decision?.route?.outcome === "changed" ? decision.route.point : undefined;
  const model = changed === "route" ? findModel(models, message.modelId) : undefined;
  const effort = changed === "effort" ? message.acceptedEffort : undefined;
  // The catalog serves only to check a model, so an effort passes no key. Until data arrives the
  // empty catalog stands in, and that one reports no problem for OpenCode; the `loading` test
  // below therefore has to hold the choice back.
  const {data: catalog = EMPTY_HARNESS_CATALOG, loading} = useResource(
    model ? [scope.token] : null,
    signal => fetchHarnessCatalog(signal, scope.token),
    {timeoutMs: MODELS_TIMEOUT_MS},
  );
  // The scope's own harness wins over the stored preference.
  const harness = scope.harness ?? stored("harness", "opencode", isHarnessId);
  if (model && !loading && !savedHarnessProblem(harness, catalog, model))
    return {name: modelShortName(model), modelId: model.id};
  // An effort is stored per harness and model, so the reply must have run on the composer's pair.
  const composerModelId = scope.selection?.modelId ?? stored(MODEL_PREFERENCE, "");
  if (effort && message.harness?.id === harness && message.modelId === composerModelId)
    return {name: effortLabel(effort), effort};
  return undefined;
}

/**
 * `value` accompanies only "endorsed_choice" and holds the pinned model id or effort.
 */
interface DecisionFeedback {
  readonly kind: "left_auto" | "endorsed_choice" | "asked_to_verify";
  readonly receiptId: string;
  readonly value?: string;
}

interface CardAction {
  readonly kind: "primary" | "plain";
  readonly label: string;
  readonly run: () => void;
}

/** The actions that currently apply, each available once, and the confirmation of the last one. */
export function useCardActions(inputs: CardInputs): {actions: CardAction[]; notice: string} {
  const {scope, message, decision, receipts} = inputs;
  // The flags live in component state and are not tied to a message id, so an action that was used
  // stays hidden until the component is mounted anew.
  const [done, setDone] = useState({pinned: false, verifyAsked: false, notice: ""});
  const choice = usePinnableChoice(inputs);

  const sendFeedback = (body: DecisionFeedback) => {
    const options = {method: "POST", token: scope.token, body, timeoutMs: MODELS_TIMEOUT_MS};
    // Feedback only trains the router: the user's action has already taken effect.
    api(`${decisionsPath(scope.roomId, message.id)}/feedback`, options).catch(() => undefined);
  };

  const actions: CardAction[] = [];
  // The feedback has to name a receipt, so without one the action is not offered, even if the
  // choice could be pinned.
  const routeReceiptId = receiptIdAt(receipts, decision?.route?.point);
  if (choice && routeReceiptId && !done.pinned)
    actions.push({
      kind: "primary",
      label: `Always use ${choice.name}`,
      run() {
        // The name is only for the label and the notice; the pin carries just the model id or the
        // effort.
        const {name, ...pin} = choice;
        requestPin(pin);
        // Pinning an effort sends two messages, "left_auto" and "endorsed_choice", and pinning a
        // model only the second. Neither is awaited, so they may arrive in either order.
        if ("effort" in pin) sendFeedback({kind: "left_auto", receiptId: routeReceiptId});
        const value = "effort" in pin ? pin.effort : pin.modelId;
        sendFeedback({kind: "endorsed_choice", receiptId: routeReceiptId, value});
        setDone({...done, pinned: true, notice: `Using ${name} from now on.`});
      },
    });

  const completionReceiptId = receiptIdAt(receipts, "completion");
  // A verdict such as "needs_review" offers no action here, and neither does a doubtful one whose
  // `chip` is false.
  if (DOUBTFUL_VERDICTS.has(shownVerdict(decision)) && completionReceiptId && !done.verifyAsked)
    actions.push({
      kind: "plain",
      label: "Ask to verify",
      run() {
        requestCompose(VERIFY_REQUEST);
        sendFeedback({kind: "asked_to_verify", receiptId: completionReceiptId});
        // Spreading `done` keeps `pinned`, so using one action does not bring the other back. The
        // notice is replaced.
        setDone({...done, verifyAsked: true, notice: "Added to your message draft. Nothing was sent."});
      },
    });
  return {actions, notice: done.notice};
}
