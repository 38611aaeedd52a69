/*
 * Shows a reply's accepted effort and, when there is routing to report, a button that toggles the
 * decision card. The stored decision is parsed and combined with the router's availability and any
 * running completion check, and `decisionChipFor` turns the result into a chip or nothing. One
 * model namer serves both chip and card, so they agree on names. The card also needs a published
 * scope; without one the button is marked disabled and does not open.
 */
import {Info, LoaderCircle, Sparkles, TriangleAlert} from "lucide-react";
import {useEffect, useMemo, useRef, useState} from "react";
import type {Message, ModelInfo} from "#shared/service/records.ts";
import {ErrorBoundary} from "#src/kit/error-boundary.tsx";
import {decisionChipFor, effortLabel, type ModelNamer} from "#src/lib/models/decisions/chip-info.ts";
import {useCompletionCheck} from "#src/lib/models/decisions/completion-checks.ts";
import {parseReplyDecision} from "#src/lib/models/decisions/reply-decision.ts";
import {loadFallbackModels} from "#src/lib/models/model-catalog.ts";
import {findModel, modelShortName} from "#src/lib/models/model-names.ts";
import {useDecisionScope} from "#src/lib/models/routing/decision-scope.ts";
import {useRouterUnavailable} from "#src/lib/models/routing/use-decision-status.ts";
import {DecisionCard} from "./decision-card.tsx";
import "./decision-chip.css";

const ICONS = {loader: LoaderCircle, alert: TriangleAlert, info: Info, sparkles: Sparkles};

interface DecisionChipProps {
  readonly message: Message;
  /** The name of the member who asked, unless that is the viewer. */
  readonly requester?: string | undefined;
  /** The project's models. */
  readonly models: readonly ModelInfo[];
}

/** Names models from the project's list, and from the full catalog when one of `wanted` is missing there. */
function useModelNamer(models: readonly ModelInfo[], wanted: readonly (string | undefined)[]): ModelNamer {
  const [fallback, setFallback] = useState<readonly ModelInfo[]>([]);
  // Empty and undefined ids do not count as missing. With A as the only listed model, wanting [A,
  // undefined] gives false and wanting [A, B] gives true.
  const isMissing = wanted.some(id => id && !findModel(models, id));
  // Depends on the boolean because callers pass a new `wanted` array on every render, which would
  // rerun the effect each time.
  useEffect(() => {
    if (isMissing) void loadFallbackModels().then(setFallback);
  }, [isMissing]);
  return id => {
    // The project's entry wins over the catalog's. The result is undefined for an unknown id, also
    // while the catalog is loading; setting the fallback then renders the name.
    const model = findModel(models, id) ?? findModel(fallback, id);
    return model && modelShortName(model);
  };
}

function DecisionChip({message, requester, models}: DecisionChipProps) {
  const button = useRef<HTMLButtonElement>(null);
  const anchor = useRef<HTMLSpanElement>(null);
  const [isOpen, setOpen] = useState(false);
  const scope = useDecisionScope();
  const isUnavailable = useRouterUnavailable(scope?.token);
  const checking = useCompletionCheck(message.id);
  const decision = useMemo(() => parseReplyDecision(message.decision), [message.decision]);
  // Ignoring the stored route while the router is unavailable also keeps the namer from loading
  // the catalog for it.
  const route = isUnavailable ? undefined : decision?.route;
  // Only a decision at the `route` point asks for names here; for others the empty list means no
  // catalog request.
  const modelName = useModelNamer(
    models,
    route?.point === "route" ? [message.modelId, route.requestedModelId] : [],
  );

  const chip = isUnavailable
    ? undefined
    : decisionChipFor(decision, checking, !requester, message, modelName);
  // Left out when the chip already names the effort. A route alone is enough to show it, in which
  // case `effortLabel` receives undefined.
  const effort = (message.acceptedEffort || route) && !chip?.namesEffort && (
    <small className="accepted-effort" title="Accepted reasoning effort">
      {effortLabel(message.acceptedEffort)}
    </small>
  );
  // Otherwise the card would reopen, and take the focus, when the chip comes back.
  if (isOpen && !chip) setOpen(false);
  // Has to stay below the hooks, since they must run on every render whether or not there is a
  // chip.
  if (!chip) return effort;

  const Icon = ICONS[chip.icon];
  return (
    <>
      {effort}
      <span ref={anchor} className="decision-anchor">
        <button
          ref={button}
          type="button"
          className={`decision-chip ${chip.tone}`}
          title={chip.tooltip}
          aria-label={chip.label ? `${chip.label}: ${chip.tooltip}` : "Maro decisions"}
          aria-haspopup="dialog"
          aria-expanded={isOpen && scope !== undefined}
          aria-disabled={!scope || undefined}
          onClick={() => setOpen(scope !== undefined && !isOpen)}
        >
          <Icon size={12} aria-hidden="true" />
          {chip.label}
        </button>
        {isOpen && scope && (
          <DecisionCard
            message={message}
            decision={decision}
            chip={chip}
            models={models}
            scope={scope}
            anchor={anchor}
            modelName={modelName}
            onClose={returnFocus => {
              setOpen(false);
              // The button is still mounted beside the card, so it can take the focus straight
              // away.
              if (returnFocus) button.current?.focus({preventScroll: true});
            }}
          />
        )}
      </span>
    </>
  );
}

/** What the router did for a reply, and the reply's effort. A failure here never takes the reply down. */
export function GuardedDecisionChip(props: DecisionChipProps) {
  return (
    <ErrorBoundary fallback={() => null}>
      <DecisionChip {...props} />
    </ErrorBoundary>
  );
}
