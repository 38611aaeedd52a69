/*
 * Presents a session's context window usage and the control that compacts it.
 * `ContextWindowSection` turns the last API call and the measured native context into facts, with
 * one shared text for absent values. `CompactControl` derives its button state from the compaction
 * hook's result and from whether the session is busy.
 */
import type {LastUsageCall} from "#shared/service/records.ts";
import {Button, Spinner} from "#src/kit/controls.tsx";
import type {NativeContext} from "#src/lib/models/usage/context-records.ts";
import {formatCount} from "#src/lib/models/usage/usage-format.ts";
import type {ContextCompaction} from "#src/lib/models/usage/use-context-compaction.ts";
import {formatDateTime} from "#src/lib/text/time.ts";
import {FactList} from "../fact-list.tsx";

export const NOT_REPORTED = "Not reported";

/**
 * Only undefined counts as absent, so a count of 0 is still shown as tokens.
 */
const tokensText = (count: number | undefined) =>
  count === undefined ? NOT_REPORTED : `${formatCount(count)} tokens`;

/**
 * Falls back for a missing or empty time and also when formatting yields an empty text.
 */
const timeText = (time: string | undefined) => (time && formatDateTime(time)) || NOT_REPORTED;

interface ContextWindowProps {
  readonly lastCall: LastUsageCall | undefined;
  readonly context: NativeContext | undefined;
}

/**
 * A reported capacity of 0 is turned into undefined and reads "Not reported", whereas an input of
 * 0 remains a figure. A `tokens` value of null also reads "Not reported", but adds the note that
 * the size is unknown.
 */
export function ContextWindowSection({lastCall, context}: ContextWindowProps) {
  return (
    <section>
      <h3>Context window</h3>
      <FactList
        figures
        facts={[
          ["Capacity · last request model", tokensText(lastCall?.contextWindow || undefined)],
          ["Last API request input", tokensText(lastCall?.inputTokens)],
          [
            context?.source === "native-estimate" ? "Native context · estimated" : "Current native context",
            typeof context?.tokens === "number"
              ? `${formatCount(context.tokens)} of ${tokensText(context.contextWindow)}`
              : NOT_REPORTED,
          ],
        ]}
      />
      <div className="usage-note">
        <p>
          Request usage includes auxiliary and subagent calls. Cumulative tokens do not measure the current
          context window.
        </p>
        {context && (
          <p>
            Context measured: {timeText(context.measuredAt)}
            {context.tokens === null && " · Native context size is unknown."}
          </p>
        )}
        {lastCall && <p>{`Last measured: ${timeText(lastCall.measuredAt)} · ${lastCall.modelId}`}</p>}
      </div>
    </section>
  );
}

/** Why the context cannot be compacted or checked now. */
function blockedReason({snapshot, checking}: ContextCompaction, busy: boolean): string | undefined {
  // Undefined until there is a snapshot, which ends in the default reason below unless a check is
  // due.
  const capability = snapshot?.capability;
  // The order decides which text wins. While `checking`, a busy capability does not block, so the
  // earlier request can still be looked up; the `busy` prop blocks in either case.
  if (busy || (capability?.busy && !checking)) return "Wait for this session’s requests to finish.";
  if (checking || capability?.available) return undefined;
  // Uses `||`, so an empty reason also gets the default text and the button is never disabled
  // without an explanation.
  return capability?.reason || "Native context compaction is not available for this session yet.";
}

export function CompactControl({compaction, busy}: {compaction: ContextCompaction; busy: boolean}) {
  const {loading, checking, message, compact} = compaction;
  // A reason truly disables the button and replaces its tooltip, whereas loading only marks it as
  // disabled.
  const reason = blockedReason(compaction, busy);
  // Both labels belong to the same `compact` callback; `checking` changes what the button
  // announces, not which function it calls.
  const [label, tooltip] = checking
    ? ["Check compact result", "Check the previous compact request without replaying it"]
    : ["Compact context", "Compact this session’s native context"];
  return (
    <div className="compact-control small-buttons">
      <Button
        title={reason ?? tooltip}
        disabled={reason !== undefined}
        // Not `disabled`, which would drop the keyboard focus out of the popover.
        aria-disabled={loading}
        aria-busy={loading}
        onClick={compact}
      >
        {loading && <Spinner />}
        {loading ? "Compacting context…" : label}
      </Button>
      {reason && <p className="usage-note">{reason}</p>}
      <p role="status">{message}</p>
    </div>
  );
}
