/*
 * Renders a dialog that explains the routing decisions behind one reply. Receipts are loaded by
 * scope and message id, then feed the fact list, the action buttons, the focus steps and the
 * details section, while the load status picks the text in the polite live region. Placement,
 * outside interaction and Escape all work relative to the `anchor` element, so the chip counts as
 * inside. The card holds no open state: it calls `onClose`, and the parent unmounts it.
 */
import {X} from "lucide-react";
import {type RefObject, useId, useRef} from "react";
import {isLive, type Message, type ModelInfo} from "#shared/service/records.ts";
import {Button, EmptyNote, IconButton, TextButton} from "#src/kit/controls.tsx";
import {useEscape} from "#src/kit/hooks/use-escape.ts";
import {useOutsideInteraction} from "#src/kit/hooks/use-outside-interaction.ts";
import {decisionLines} from "#src/lib/models/decisions/card-texts.ts";
import type {DecisionChipInfo, ModelNamer} from "#src/lib/models/decisions/chip-info.ts";
import type {ReplyDecision} from "#src/lib/models/decisions/reply-decision.ts";
import {useCardActions, useReceipts} from "#src/lib/models/decisions/use-decision-card.ts";
import type {DecisionScope} from "#src/lib/models/routing/decision-scope.ts";
import {FactList} from "../fact-list.tsx";
import {FocusSteps, ReceiptDetails} from "./receipt-details.tsx";
import {useCardPlacement} from "./use-card-placement.ts";
import "./decision-card.css";

interface DecisionCardProps {
  readonly message: Message;
  /**
   * Can be undefined while the card is open, for example when the chip only reports a running
   * completion check.
   */
  readonly decision: ReplyDecision | undefined;
  readonly chip: DecisionChipInfo;
  readonly models: readonly ModelInfo[];
  readonly scope: DecisionScope;
  /** Contains both the chip and the card. */
  readonly anchor: RefObject<HTMLElement | null>;
  readonly modelName: ModelNamer;
  /**
   * The argument is true for the close button and Escape, and false for an interaction elsewhere,
   * which should keep the focus where the user put it.
   */
  readonly onClose: (returnFocus: boolean) => void;
}

/** Explains the router's decisions for one reply. Render it while it is open. */
export function DecisionCard(props: DecisionCardProps) {
  const {message, decision, chip, models, scope, anchor, modelName, onClose} = props;
  const headingId = useId();
  const card = useRef<HTMLDivElement>(null);
  const {status, receipts, retry} = useReceipts(scope, message.id);
  const {actions, notice} = useCardActions({scope, message, decision, models, receipts});

  useCardPlacement(card, anchor);
  // Tests against the anchor and not the card, so that pressing the chip is no outside
  // interaction. Otherwise the card could close first and the chip's own click could open it
  // again.
  const isInside = (target: unknown) => target instanceof Node && anchor.current?.contains(target) === true;
  useOutsideInteraction(isInside, () => onClose(false));
  // The body is accepted as a target because it receives key events when nothing has the focus.
  // Escape pressed in another focused element leaves the card open.
  useEscape("picker", ({target}) => (target === document.body || isInside(target)) && onClose(true));

  /** Each of the card's buttons disappears when pressed, and would take the focus with it. */
  const keepingFocus = (action: () => void) => () => {
    // Must come before the action, while the pressed button still exists. The card's
    // `tabIndex={-1}` is what lets a plain div take the focus.
    card.current?.focus({preventScroll: true});
    action();
  };

  // Takes the first path that has steps. Paths of undefined, [] and [a, b] give [a, b]; if none
  // has steps, the hint for a live run can show instead.
  const focusPath = receipts.find(receipt => receipt.focusPath?.length)?.focusPath;
  return (
    <div
      ref={card}
      popover="manual"
      role="dialog"
      className="decision-card floating-surface"
      aria-labelledby={headingId}
      tabIndex={-1}
    >
      <div>
        <div className="decision-card-heading">
          <h2 id={headingId}>Maro {chip.label && <span>{chip.label}</span>}</h2>
          <IconButton label="Close Maro decisions" onClick={() => onClose(true)}>
            <X size={16} />
          </IconButton>
        </div>
        <FactList facts={decisionLines(decision, message, receipts, modelName)} />
        <div className="decision-card-status" aria-live="polite">
          {status === "loading" && <p>Loading details…</p>}
          {status === "bad" && <p>Details unavailable</p>}
          {status === "error" && (
            <p>
              Details could not load. <TextButton onClick={keepingFocus(retry)}>Retry</TextButton>
            </p>
          )}
          {status === "ready" && receipts.length === 0 && (
            <EmptyNote>No decisions were recorded for this reply.</EmptyNote>
          )}
          {focusPath && <FocusSteps steps={focusPath} />}
          {!focusPath && status === "ready" && isLive(message) && (
            <p>Focus steps appear when the run ends.</p>
          )}
          {notice && <p className="decision-card-notice">{notice}</p>}
        </div>
        {actions.length > 0 && (
          <div className="decision-card-actions small-buttons">
            {actions.map(({label, kind, run}) => (
              <Button key={kind} kind={kind} onClick={keepingFocus(run)}>
                {label}
              </Button>
            ))}
          </div>
        )}
        {receipts.length > 0 && <ReceiptDetails receipts={receipts} />}
      </div>
    </div>
  );
}
