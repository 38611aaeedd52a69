import {Lock} from "lucide-react";
import {useId, useRef} from "react";
import {BROWSER_HANDOFF_LIMITS} from "#shared/service/handoff-requests.ts";
import {ErrorLine, Notice, TextButton, VisuallyHidden} from "#src/kit/controls.tsx";
import {isOffSite} from "#src/lib/studio/browser-handoff/remote-page.ts";
import {takeCodeUnits} from "#src/lib/text/text-limits.ts";
import {useFocusOnRemoval} from "../use-focus-on-removal.ts";
import {HandoffActions, type HandoffProps} from "./handoff-actions.tsx";
import {AddressField, TypeIntoPageField} from "./handoff-fields.tsx";
import {RemotePageSurface} from "./remote-page-surface.tsx";
import "./browser-handoff.css";

export function BrowserHandoffPane(props: HandoffProps) {
  const {handoff, state, controller} = props;
  const {frame, routeUnavailable, inputError, error} = state;
  const titleId = useId();
  const pane = useRef<HTMLElement>(null);
  const textField = useRef<HTMLInputElement>(null);
  const addressField = useRef<HTMLInputElement>(null);
  const host = frame?.host || handoff.host;
  const offSite = isOffSite(handoff, host);
  const reason = takeCodeUnits(handoff.reason.trim(), BROWSER_HANDOFF_LIMITS.reasonChars);
  const blocked = state.action !== null;
  useFocusOnRemoval(pane, blocked);

  return (
    <section ref={pane} className="waiting-card browser-handoff" aria-labelledby={titleId}>
      <div className="waiting-card-head handoff-heading">
        <h2 id={titleId}>
          {handoff.mode === "login"
            ? `Sign in to ${handoff.loginSite || "a site"} for the agent`
            : "The agent needs you in its browser"}
        </h2>
        {frame && !routeUnavailable && <span className="tag success">Live</span>}
        <p className="handoff-address" data-off-site={offSite || undefined}>
          <VisuallyHidden>Page address: </VisuallyHidden>
          {!frame || frame.url.startsWith("https:") ? (
            <Lock size={12} />
          ) : (
            <span className="handoff-insecure">Not secure</span>
          )}
          <strong>{host || "Loading…"}</strong>
        </p>
      </div>
      {offSite && (
        <Notice kind="warning" role="alert">
          This page is not {handoff.loginSite}. Check the address before you type anything.
        </Notice>
      )}
      <div className="waiting-card-body">
        {reason && (
          <p className="handoff-reason">
            <strong>From the agent</strong> {reason}
          </p>
        )}
        {!routeUnavailable && (
          <>
            <RemotePageSurface
              frame={frame}
              host={host}
              blocked={blocked}
              controller={controller}
              // The text field is disabled until the first frame, and the keyboard must not be trapped meanwhile.
              onLeave={() => (frame ? textField : addressField).current?.focus()}
            />
            <p className="handoff-note">What you type goes to the agent’s cloud computer.</p>
            <div className="handoff-fields">
              <TypeIntoPageField ref={textField} disabled={blocked || !frame} controller={controller} />
              <AddressField ref={addressField} disabled={blocked} controller={controller} />
            </div>
            {inputError && (
              <Notice
                kind="error"
                action={<TextButton onClick={controller.dismissInputError}>Dismiss</TextButton>}
              >
                {inputError}
              </Notice>
            )}
          </>
        )}
        {error && <ErrorLine>{error}</ErrorLine>}
      </div>
      <HandoffActions {...props} />
    </section>
  );
}
