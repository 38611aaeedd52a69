import {useState} from "react";
import type {AdmissionRequest} from "#src/lib/models/routing/routing-preference.ts";
import {useTimeout} from "#src/lib/state/use-timeout.ts";
import {placeholderEnterRef} from "#src/lib/studio/transcript/entering-marks.ts";

/** A message that is admitted sooner never mentions the router. */
const EXPLAIN_AFTER_MS = 350;

/** Holds the reply's place while the router decides on the message that is being sent. */
export function AdmissionMessage({request: {clientId, kind}}: {readonly request: AdmissionRequest}) {
  const [slowClientId, setSlowClientId] = useState<string>();
  useTimeout(clientId, EXPLAIN_AFTER_MS, () => setSlowClientId(clientId));

  const explanation = kind === "model" ? "Choosing a model…" : "Choosing effort…";
  return (
    <article ref={placeholderEnterRef} className="message assistant-message">
      <div className="message-body">
        <div className="message-run-line run-status-lane" data-phase="starting">
          <span role="status" className="message-run-status">
            <span className="run-orbit" aria-hidden="true" />
            <span>{slowClientId === clientId ? explanation : "Starting…"}</span>
          </span>
        </div>
      </div>
    </article>
  );
}
