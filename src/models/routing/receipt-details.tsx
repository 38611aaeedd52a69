/*
 * Renders what the router recorded for a reply: the ordered focus steps, and a collapsed section
 * with one block per receipt. `ReceiptDetails` hands each receipt to `Receipt`, which passes the
 * coded fields through `labelOr` and the label tables. The components hold no state and load
 * nothing; the decision card supplies the data and decides whether each section appears.
 */
import {focusStepText} from "#src/lib/models/decisions/card-texts.ts";
import {confidenceSuffix} from "#src/lib/models/decisions/chip-info.ts";
import {
  DECISION_MODE_LABELS,
  DECISION_STEP_LABELS,
  DECISION_VERDICT_LABELS,
  labelOr,
  RECEIPT_STATUS_LABELS,
} from "#src/lib/models/decisions/labels.ts";
import type {DecisionReceipt, FocusStep} from "#src/lib/models/decisions/receipts.ts";

export function FocusSteps({steps}: {steps: readonly FocusStep[]}) {
  return (
    <section className="focus-steps" aria-label="Focus steps, recorded only">
      <h3>
        Focus steps <small className="tag">recorded only</small>
      </h3>
      <ol>
        {steps.map((step, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: step numbers may repeat, and the list never changes
          <li key={index}>{focusStepText(step)}</li>
        ))}
      </ol>
    </section>
  );
}

/**
 * Does not handle an empty list itself: it would show a "Details" toggle with nothing below it, so
 * the card renders it only when there are receipts.
 */
export function ReceiptDetails({receipts}: {receipts: readonly DecisionReceipt[]}) {
  return (
    <details className="receipt-details">
      <summary>Details</summary>
      {receipts.map((receipt, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: ids may be empty, and the list never changes
        <Receipt key={index} receipt={receipt} />
      ))}
    </details>
  );
}

/**
 * Without `selected` the receipt reads as an abstention, though `fallback` is still shown. The
 * summary is preferred to the raw selection, which is used only when the summary is null or
 * undefined. Latency appears only beside `versions`, and a latency of 0 is kept because it is
 * compared with undefined.
 */
function Receipt({receipt}: {receipt: DecisionReceipt}) {
  const {selected, selectedSummary, fallback, applied, versions, latencyMs} = receipt;
  return (
    <div>
      <p>
        <strong>{labelOr(DECISION_STEP_LABELS, receipt.point)}</strong>
        {` · ${labelOr(DECISION_MODE_LABELS, receipt.mode)} · ${labelOr(RECEIPT_STATUS_LABELS, receipt.validation)}`}
        {receipt.holdout && " · comparison group"}
      </p>
      <p>
        {selected
          ? `Selected ${selectedSummary ?? selected}${confidenceSuffix(receipt.probability)}`
          : "Maro abstained"}
        {fallback && ` · usual ${fallback}`}
      </p>
      {applied?.verdict && <p>Verdict {labelOr(DECISION_VERDICT_LABELS, applied.verdict)}</p>}
      {versions && (
        <p className="receipt-versions">
          {versions}
          {latencyMs !== undefined && ` · ${latencyMs} ms`}
        </p>
      )}
    </div>
  );
}
