import {useLayoutEffect, useRef, useState} from "react";
import {Button, Spinner, StatusLine} from "#src/kit/controls.tsx";
import {shieldFromPresses} from "#src/kit/press-shield.ts";
import type {
  BrowserHandoffController,
  BrowserHandoffState,
} from "#src/lib/studio/browser-handoff/browser-handoff-controller.ts";
import type {BrowserHandoff} from "#src/lib/studio/browser-handoff/handoff-responses.ts";

export interface HandoffProps {
  readonly handoff: BrowserHandoff;
  readonly state: BrowserHandoffState;
  readonly controller: BrowserHandoffController;
}

function statusText(
  {mode}: BrowserHandoff,
  {action, routeUnavailable, ready, frame}: BrowserHandoffState,
): string {
  if (action === "done") return mode === "login" ? "Saving your sign-in…" : "Finishing…";
  if (action === "cancel") return "Closing…";
  if (routeUnavailable) return "";
  if (!ready) return "Reconnecting…";
  return frame ? "" : "Waiting for the page…";
}

/** "Cancel" and "Done". A sign-in first asks for which sites to save it. */
export function HandoffActions({handoff, state, controller}: HandoffProps) {
  const {action, routeUnavailable} = state;
  const {mode, proposedDomains} = handoff;
  const [wantsToFinish, setWantsToFinish] = useState(false);
  const [choices, setChoices] = useState<ReadonlyMap<string, boolean>>(new Map());
  const needsConfirmation = mode === "login" && proposedDomains.length > 0;
  const isConfirming = wantsToFinish && needsConfirmation && !routeUnavailable;
  // A provider's sign-in opens far more than this one site, so it is saved only on request.
  const checked = proposedDomains
    .filter(({domain, idp}) => choices.get(domain) ?? !idp)
    .map(({domain}) => domain);

  const actions = useRef<HTMLDivElement>(null);
  // A double click on "Done" must not also press "Save", nor one on "Back" also "Cancel", which discards the sign-in.
  // biome-ignore lint/correctness/useExhaustiveDependencies: the buttons change their meaning with it
  useLayoutEffect(() => shieldFromPresses(actions.current), [isConfirming]);

  function onDone(): void {
    if (needsConfirmation && !isConfirming) setWantsToFinish(true);
    else void controller.done(isConfirming ? checked : []);
  }

  function onBackOrCancel(): void {
    if (isConfirming) setWantsToFinish(false);
    else void controller.cancel();
  }

  // The two buttons change their labels instead of being replaced, so that they keep the focus.
  return (
    <>
      {isConfirming && (
        <fieldset className="handoff-domains" disabled={action !== null}>
          <legend>Saves sign-in for:</legend>
          {proposedDomains.map(({domain, idp}) => (
            <label key={domain}>
              <input
                type="checkbox"
                checked={checked.includes(domain)}
                onChange={event => setChoices(new Map(choices).set(domain, event.target.checked))}
              />
              <span>
                {domain} {idp && <small>Sign-in provider</small>}
              </span>
            </label>
          ))}
        </fieldset>
      )}
      <div ref={actions} className="waiting-card-actions small-buttons">
        <StatusLine>{statusText(handoff, state)}</StatusLine>
        <Button disabled={action !== null} onClick={onBackOrCancel}>
          {action === "cancel" && <Spinner />}
          {isConfirming ? "Back" : "Cancel"}
        </Button>
        {!routeUnavailable && (
          <Button kind="primary" disabled={action !== null} onClick={onDone}>
            {action === "done" && <Spinner />}
            {!isConfirming ? "Done" : checked.length > 0 ? "Save" : "Finish without saving"}
          </Button>
        )}
      </div>
    </>
  );
}
