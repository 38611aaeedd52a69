/*
 * Keeps short-lived progress reports for replies and lets components follow them. Reports come in
 * singly through the apply functions or in bulk through the sync functions, which also prune
 * entries that the room no longer lists. Both paths use `changeStage` and `changeLabel`, which
 * validate a report, compare its timestamp with the held one and say whether a table changed. A
 * counter store then notifies subscribers once per call, and the hooks read the tables again.
 */
import {fieldOf, isFiniteNumber, isNonArrayObject, textOf} from "#shared/service/fields.ts";
import {id} from "#shared/service/lenient.ts";
import type {RunActivityReport, RunStageReport} from "#shared/service/records.ts";
import {createExpiringMap} from "#src/lib/state/expiring-map.ts";
import {createStore} from "#src/lib/state/store.ts";
import {useStore} from "#src/lib/state/use-store.ts";

const RUN_LABEL_TTL_MS = 600_000;
/**
 * The limit applies to each of the three tables separately.
 */
const RUN_LABEL_MAX_ENTRIES = 256;
const ACTIVITY_LABEL_MAX_CHARS = 60;
const MESSAGE_ID_MAX_CHARS = 200;
/**
 * One to 40 characters: a lowercase letter, then lowercase letters or hyphens.
 */
const STAGE_WORD = /^[a-z][a-z-]{0,39}$/;

export type RunStageEntry = RunStageReport;

const createReportTable = <Report>(onExpired: () => void) =>
  createExpiringMap<Report>({ttlMs: RUN_LABEL_TTL_MS, maxEntries: RUN_LABEL_MAX_ENTRIES, onExpired});

/** Validates the message id and timestamp that every report carries. */
function readReport(event: unknown): {readonly messageId: string; readonly at: number} | undefined {
  // A failed parse leaves `data` undefined, so an invalid id and an empty one are refused by the
  // same check.
  const messageId = id.safeParse(fieldOf(event, "messageId")).data;
  const at = fieldOf(event, "at");
  if (!messageId || messageId.length > MESSAGE_ID_MAX_CHARS) return undefined;
  return isFiniteNumber(at) ? {messageId, at} : undefined;
}

const idsOf = (entries: readonly object[], name: string): Set<unknown> =>
  new Set(entries.map(entry => fieldOf(entry, name)));

/**
 * Progress reports of active runs: a one-word stage and a short activity label. Reports arrive over several channels,
 * so the later service timestamp wins.
 */
export function createRunLabels() {
  // The tables are mutable; this counter is what subscribers observe.
  const revision = createStore(0);
  // Changing a table does not notify anyone by itself, so each change must end in a call to this.
  const notify = () => revision.update(count => count + 1);
  const labels = createReportTable<RunActivityReport>(notify);
  const stages = createReportTable<RunStageEntry>(notify);
  // Receives the same entries as `stages`, but a null stage does not remove them.
  const lastStages = createReportTable<RunStageEntry>(notify);

  // Returns whether the tables changed and leaves notifying to the caller, so that a sync can
  // combine many changes into one notification.
  const changeStage = (event: unknown): boolean => {
    const report = readReport(event);
    const stage = fieldOf(event, "stage");
    if (!report) return false;
    const {messageId, at} = report;
    const current = stages.get(messageId);
    // Only a strictly newer entry blocks a report: with 7 held, 5 is refused, while another 7 may
    // replace or clear it.
    if (current && current.at > at) return false;
    // Null is the signal to clear. An absent stage is undefined, which fails the string check
    // below and changes nothing.
    if (stage === null) return stages.remove(messageId);
    if (typeof stage !== "string" || !STAGE_WORD.test(stage)) return false;
    const eta = fieldOf(event, "etaMs");
    // An estimate that is zero, negative or not finite is dropped, and the stage is still
    // accepted.
    const etaMs = isFiniteNumber(eta) && eta > 0 ? eta : undefined;
    // A repeat returns before `put`, so the held entry keeps its earlier timestamp.
    if (current?.stage === stage && current.etaMs === etaMs) return false;
    const entry = {stage, at, ...(etaMs !== undefined && {etaMs})};
    stages.put(messageId, entry);
    lastStages.put(messageId, entry);
    return true;
  };

  const changeLabel = (event: unknown): boolean => {
    const report = readReport(event);
    if (!report) return false;
    const {messageId, at} = report;
    const current = labels.get(messageId);
    if (current && current.at > at) return false;
    // The raw field is tested, so a missing or unusable label does not clear the held one.
    if (fieldOf(event, "label") === null) return labels.remove(messageId);
    // Whitespace is collapsed before the length check, so the limit of 60 counts the text as
    // shown.
    const label = textOf(event, "label")?.replace(/\s+/g, " ").trim();
    if (!label || label.length > ACTIVITY_LABEL_MAX_CHARS) return false;
    // Unlike a stage, the same label with a later timestamp is stored again and notifies.
    if (current?.at === at && current.label === label) return false;
    labels.put(messageId, {label, at});
    return true;
  };

  /** Removes the reports of this room's messages whose runs have ended. */
  const prune = (
    table: {ids(): readonly string[]; remove(id: string): boolean},
    active: ReadonlySet<unknown>,
    known: ReadonlySet<unknown> | undefined,
  ): boolean =>
    table
      .ids()
      .filter(id => !active.has(id) && (known?.has(id) ?? true))
      .map(table.remove)
      .some(Boolean);

  // Takes results that are already computed, so every change has been applied before the single
  // notification goes out.
  const notifyWhen = (changes: readonly boolean[]) => {
    if (changes.some(Boolean)) notify();
  };

  return {
    applyStageEvent: (event: unknown): void => notifyWhen([changeStage(event)]),
    applyActivityEvent: (event: unknown): void => notifyWhen([changeLabel(event)]),

    /** Reconciles the labels with a room's active runs. */
    syncActivityLabels(activeRuns: readonly object[], messages?: readonly object[]): void {
      // Without `messages` this stays undefined, and `prune` then removes any entry that has no
      // active run. With them, entries of replies outside the room are spared.
      const known = messages && idsOf(messages, "id");
      const removed = prune(labels, idsOf(activeRuns, "messageId"), known);
      const changes = activeRuns.map(run => {
        const activity = fieldOf(run, "activity");
        const [messageId, label, at] = [
          fieldOf(run, "messageId"),
          textOf(activity, "label"),
          fieldOf(activity, "at"),
        ];
        // A run without an activity has no valid timestamp, so it is refused here and the run
        // keeps the label it had.
        return changeLabel({messageId, label, at});
      });
      notifyWhen([removed, ...changes]);
    },

    /** Reconciles the stages with a room's active runs followed by its run stages. */
    syncRunStages(entries: readonly object[], messages?: readonly object[]): void {
      const known = messages && idsOf(messages, "id");
      // An active run without a stage object does not protect its entry in `stages`, but it does
      // protect the one in `lastStages`, which is pruned against the full list.
      const staged = entries.filter(entry => isNonArrayObject(fieldOf(entry, "stage")));
      const removed = [
        prune(stages, idsOf(staged, "messageId"), known),
        prune(lastStages, idsOf(entries, "messageId"), known),
      ];
      // Entries are applied in order, so when two for one reply have equal timestamps, the later
      // one in the list wins.
      const changes = staged.map(entry => {
        const report = fieldOf(entry, "stage");
        const [stage, at, etaMs] = ["stage", "at", "etaMs"].map(name => fieldOf(report, name));
        return changeStage({messageId: fieldOf(entry, "messageId"), stage, at, etaMs});
      });
      notifyWhen([...removed, ...changes]);
    },

    get: revision.get,
    subscribe: revision.subscribe,
    activityLabel: (messageId: string): string | undefined => labels.get(messageId)?.label,
    runStage: stages.get,
    /** The last stage, also after the service has cleared it. */
    lastRunStage: lastStages.get,
  };
}

/**
 * The exported functions and the hooks share this one instance, so a report applied anywhere
 * reaches the mounted components.
 */
const runLabels = createRunLabels();

/**
 * These can be taken off the object because they are closures that do not use `this`.
 */
export const {applyStageEvent, applyActivityEvent, syncActivityLabels, syncRunStages} = runLabels;

/**
 * The tables do not notify by themselves, so the hook subscribes through the counter's `get` and
 * `subscribe` on `runLabels` and reads the label in the callback.
 */
export function useActivityLabel(messageId: string): string | undefined {
  return useStore(runLabels, () => runLabels.activityLabel(messageId));
}

export function useRunStage(messageId: string): RunStageEntry | undefined {
  return useStore(runLabels, () => runLabels.runStage(messageId));
}

/**
 * Still gives a stage after `useRunStage` has gone back to undefined, until the entry expires, is
 * evicted or is pruned once its run has left the room.
 */
export function useLastRunStage(messageId: string): RunStageEntry | undefined {
  return useStore(runLabels, () => runLabels.lastRunStage(messageId));
}
