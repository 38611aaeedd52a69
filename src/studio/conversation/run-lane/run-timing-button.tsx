import {Timer} from "lucide-react";
import {useEffect, useState} from "react";
import {AnchoredPopover} from "#src/kit/pickers/anchored-popover.tsx";
import {api} from "#src/lib/service/api.ts";
import {
  operatorAccess,
  type RunTraceSummary,
  runTraceSummary,
} from "#src/lib/service/telemetry/run-traces.ts";
import {formatReplyTiming, formatRunTrace} from "#src/lib/studio/runs/run-timing-text.ts";
import {useStudio} from "#src/studio/studio-context.ts";

const REQUEST_TIMEOUT_MS = 15_000;

const apiWithToken = (path: string, token: string) => api(path, {token, timeoutMs: REQUEST_TIMEOUT_MS});

/** Shows where an ended run's time went. Renders nothing unless the account is a service operator. */
export function RunTimingButton({runId, live}: {readonly runId: string; readonly live: boolean}) {
  const {token} = useStudio();
  // The trace of a run that has only just ended may not be written yet.
  const [wasSeenRunning] = useState(live);
  const [summary, setSummary] = useState<RunTraceSummary>();

  useEffect(() => {
    if (live) return;
    let isCurrent = true;
    void operatorAccess(token, apiWithToken).then(async isOperator => {
      const loaded =
        isOperator && isCurrent && (await runTraceSummary(runId, token, apiWithToken, wasSeenRunning));
      if (loaded && isCurrent) setSummary(loaded);
    });
    return () => {
      isCurrent = false;
    };
  }, [runId, live, token, wasSeenRunning]);

  const timing = summary && formatReplyTiming(summary);
  if (!summary || !timing) return null;
  return (
    <AnchoredPopover
      title="Run timing"
      label="Run timing details"
      dialogLabel="Run timing details"
      className="run-timing-panel"
      triggerClassName="icon-button run-timing-trigger"
      trigger={<Timer size={15} aria-hidden="true" />}
      prefer="below"
    >
      <p>{timing}</p>
      <pre>{formatRunTrace(summary)}</pre>
    </AnchoredPopover>
  );
}
