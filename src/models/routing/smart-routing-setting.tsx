/*
 * Renders the router's on/off setting as a checkbox with a caption, an error and a disclosure of
 * what is sent. The switch state comes from `useSmartRouting`, shared with the composer's toggle,
 * while the published decision scope tells which model and harness the caption should describe.
 * The status is requested for that pair, so the text follows the composer's current choice.
 */
import {useId} from "react";
import {isCleanId} from "#src/lib/models/routing/decision-fields.ts";
import {useDecisionScope} from "#src/lib/models/routing/decision-scope.ts";
import {
  DISCLOSURE,
  smartRoutingCaption,
  toolFocusDetail,
} from "#src/lib/models/routing/smart-routing-texts.ts";
import {useDecisionStatus} from "#src/lib/models/routing/use-decision-status.ts";
import {useSmartRouting} from "#src/lib/models/routing/use-smart-routing.ts";
import "./smart-routing.css";

/** The router's switch in the personal settings. Renders nothing on a service without a router. */
export function SmartRoutingSetting({accountId}: {accountId: string}) {
  const id = useId();
  const smart = useSmartRouting(accountId);
  const scope = useDecisionScope();
  // A selection published for another account is ignored, so its model is never described here.
  const selection = scope?.selection?.accountId === accountId ? scope.selection : undefined;
  // Needs both a harness and an id that passes `isCleanId`; with either missing, the status is
  // asked for without a focus.
  const focus =
    scope?.harness && isCleanId(selection?.modelId)
      ? {harness: scope.harness, modelId: selection.modelId}
      : undefined;
  const status = useDecisionStatus(undefined, true, accountId, focus);
  // Placed after the hooks, which must run in the same order even while the row is hidden.
  if (!smart.visible) return null;

  // The disclosure is cut out of the caption and added back after the lead when it came last, so
  // that only the lead gets its own styling. "Off." without a disclosure is shown as it is.
  const caption = smartRoutingCaption(status, smart.value, selection, focus);
  return (
    <div className="checkbox-setting smart-routing-setting">
      <input
        id={id}
        type="checkbox"
        checked={smart.value}
        aria-disabled={smart.disabled}
        aria-busy={smart.pending}
        aria-describedby={`${id}-caption`}
        onChange={event => smart.set(event.target.checked)}
      />
      <label htmlFor={id}>Maro</label>
      <small id={`${id}-caption`} title={caption}>
        <span className="smart-routing-lead">{caption.replace(DISCLOSURE, "").trim()}</span>
        {caption.endsWith(DISCLOSURE) && DISCLOSURE}
      </small>
      {smart.error && (
        <p role="alert" className="inline-error smart-routing-error">
          {smart.error}
        </p>
      )}
      <details>
        <summary>Details</summary>
        <p>{toolFocusDetail(status, focus)}</p>
        <p>
          Maro sends Vantry the request, the end of the AI’s reply (code removed), changed file names, tool
          names and redacted command lines (cut at the first line, secrets and URL query values removed).
        </p>
        <p>It never sends file contents, and tool output only as the reply quotes it in prose.</p>
      </details>
    </div>
  );
}
