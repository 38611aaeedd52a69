import {Gauge} from "lucide-react";
import type {Thread} from "#shared/service/records.ts";
import {AnchoredPopover} from "#src/kit/pickers/anchored-popover.tsx";
import {describeTaskRouting, parseTaskRoutingDecision} from "#src/lib/models/usage/task-routing.ts";
import {formatCount} from "#src/lib/models/usage/usage-format.ts";
import {sumUsage, type UsageTotals, usageCostText, usageSummary} from "#src/lib/models/usage/usage-totals.ts";
import type {ContextCompaction} from "#src/lib/models/usage/use-context-compaction.ts";
import {formatDateTime} from "#src/lib/text/time.ts";
import {FactList} from "../fact-list.tsx";
import {CompactControl, ContextWindowSection, NOT_REPORTED} from "./context-window.tsx";
import "./usage-meter.css";

export interface UsageMeterProps {
  /** The open session. */
  readonly thread: Thread;
  readonly threads: readonly Thread[];
  /** A reply is streaming or queued. */
  readonly busy: boolean;
  /** Whether the user owns the open session. */
  readonly taskRoutingOwner: boolean;
  readonly compaction: ContextCompaction;
}

export function UsageMeter(props: UsageMeterProps) {
  return (
    <AnchoredPopover
      title="Session usage"
      label="Session usage"
      className="usage-popover"
      triggerClassName="popover-row"
      trigger={
        <>
          <Gauge size={15} aria-hidden="true" />
          Usage
        </>
      }
      scopeKey={props.thread.id}
      width={460}
    >
      <UsageMeterBody {...props} />
    </AnchoredPopover>
  );
}

function UsageMeterBody({thread, threads, busy, taskRoutingOwner, compaction}: UsageMeterProps) {
  const session = sumUsage([thread]);
  return (
    <>
      <p className="usage-summary">{usageSummary(session)}</p>
      <div className="usage-columns">
        <UsageTotalsSection name="Session" totals={session} />
        <UsageTotalsSection name="Project" totals={sumUsage(threads)} />
      </div>
      <TaskContextDetails decision={compaction.snapshot?.taskRouting} owner={taskRoutingOwner} />
      <ContextWindowSection lastCall={thread.lastUsageCall} context={compaction.snapshot?.context} />
      <CompactControl compaction={compaction} busy={busy} />
      <p className="usage-note usage-footer">
        Reported session OpenRouter API usage since tracking began. Imported transcripts, background requests
        outside sessions and requests made before tracking are not included.
      </p>
    </>
  );
}

function UsageTotalsSection({name, totals}: {name: string; totals: UsageTotals}) {
  const {requests, measuredRequests, pricedRequests} = totals;
  const reported = (tokens: number, reportedBy: number) => (reportedBy ? formatCount(tokens) : NOT_REPORTED);
  const coverage = (count: number) => `${formatCount(count)} of ${formatCount(requests)} requests`;
  return (
    <section>
      <h3>{name}</h3>
      {requests === 0 ? (
        <p className="usage-note">Usage not reported yet</p>
      ) : (
        <>
          <FactList
            figures
            facts={[
              ["Reported cost", usageCostText(totals)],
              ["API requests", formatCount(requests)],
              ["Input tokens", reported(totals.inputTokens, measuredRequests)],
              ["Output tokens", reported(totals.outputTokens, measuredRequests)],
              ["Cache reads · within input", reported(totals.cacheReadTokens, totals.cacheReadRequests)],
              ["Cache writes · within input", reported(totals.cacheWriteTokens, totals.cacheWriteRequests)],
              ["Reasoning · within output", reported(totals.reasoningTokens, totals.reasoningRequests)],
            ]}
          />
          <p className="usage-note">
            {`Tokens reported for ${coverage(measuredRequests)}. Cost reported for ${coverage(pricedRequests)}.`}
          </p>
        </>
      )}
    </section>
  );
}

function TaskContextDetails({decision: value, owner}: {decision: unknown; owner: boolean}) {
  const decision = owner ? parseTaskRoutingDecision(value) : undefined;
  const texts = decision && describeTaskRouting(decision);
  return (
    <details>
      <summary>Automatic task context</summary>
      {decision && texts ? (
        <>
          <p>
            <strong>{texts.label}</strong>
          </p>
          <p>{texts.explanation}</p>
          <FactList
            figures
            facts={[
              ["Earlier messages selected", formatCount(decision.historyMessages)],
              ["Excerpts selected", formatCount(decision.selectedExcerpts)],
              ["Engine context requested", texts.engineContext],
            ]}
          />
          <p className="usage-note">Decided: {formatDateTime(decision.decidedAt)}</p>
          <p className="usage-note">
            This shows the requested context; the engine may use a different context.
          </p>
        </>
      ) : (
        <p className="usage-note">
          {owner
            ? "No routing decision is available. Older sessions have no saved decision; the next AI request can record one."
            : "Routing details are available to the session owner."}
        </p>
      )}
    </details>
  );
}
