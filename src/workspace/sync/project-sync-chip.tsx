import {GitBranch} from "lucide-react";
import {useEffect, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {Button, EmptyNote} from "#src/kit/controls.tsx";
import {AnchoredPopover} from "#src/kit/pickers/anchored-popover.tsx";
import {HARNESS_LABELS} from "#src/lib/models/harness/harness-catalog.ts";
import {api} from "#src/lib/service/api.ts";
import {useResource} from "#src/lib/state/use-resource.ts";
import {isPageVisible, onVisible} from "#src/lib/state/wake-sources.ts";
import {formatActivityTime, formatDateTime} from "#src/lib/text/time.ts";
import {
  branchName,
  describeSyncSummary,
  isSyncStatusCurrent,
  mainBranchName,
  PROJECT_SYNC_STATUS_SCHEMA,
  type ProjectSyncStatus,
  participantSyncLabel,
  SYNC_REFRESH_MS,
  type SyncParticipant,
  syncStatusPath,
  UNKNOWN_BRANCH,
} from "#src/lib/workspace/sync/project-sync-status.ts";
import {HarnessIcon} from "#src/models/model-icons.tsx";
import "./project-sync-chip.css";

const LABEL_TONES: Partial<Record<string, string>> = {
  Landed: "success",
  "Needs rebase": "warning",
  "Checks failed": "error",
};

const TIMEOUT_MS = 60_000;

/** How far each agent's branch is from the default branch. Renders nothing unless GitHub is linked. */
export function ProjectSyncSection({accountId, projectId}: {accountId: string; projectId: string}) {
  return <ProjectSyncChip key={JSON.stringify([accountId, projectId])} projectId={projectId} />;
}

function useSyncStatus(projectId: string) {
  const {data, error, refreshing, refresh} = useResource(
    [projectId],
    async signal => {
      const status = await api(syncStatusPath(projectId), {signal, schema: PROJECT_SYNC_STATUS_SCHEMA});
      return {status, receivedAt: Date.now()};
    },
    {
      interval: ({value}) => (value?.status.linked ? SYNC_REFRESH_MS : null),
      timeoutMs: TIMEOUT_MS,
      wakeOn: [onVisible],
      when: isPageVisible,
    },
  );

  // The status also ages while a request hangs or the page is hidden.
  const [now, setNow] = useState(0);
  useEffect(() => {
    if (!data?.status.linked) return;
    const tick = () => setNow(Date.now());
    const timer = setInterval(tick, SYNC_REFRESH_MS);
    const unsubscribe = onVisible(tick);
    return () => {
      clearInterval(timer);
      unsubscribe();
    };
  }, [data]);

  const failed = error !== undefined;
  const current =
    data !== undefined && !failed && isSyncStatusCurrent(data.status, Math.max(now, data.receivedAt));
  return {status: data?.status, current, failed, refreshing, refresh};
}

const shortCommit = (commit: string | null | undefined) => (commit ? ` · ${commit.slice(0, 7)}` : "");

function ActivityTime({time}: {time: number}) {
  return <time title={formatDateTime(time)}>{formatActivityTime(time)}</time>;
}

function describeObservation(current: boolean, failed: boolean): string {
  if (failed)
    return "Could not refresh Git sync status. Showing the last observation; current status is unknown.";
  return current
    ? "Status reflects the observed branches on GitHub."
    : "Current status is unknown. Refresh to check the repository.";
}

function ProjectSyncChip({projectId}: {projectId: string}) {
  const {status, current, failed, refreshing, refresh} = useSyncStatus(projectId);
  if (!status?.available || !status.linked) return null;
  const {repository, main, checkedAt, participants, capabilities} = status;
  const summary = describeSyncSummary(status, current, failed);
  const trigger = (
    <>
      <GitBranch size={14} aria-hidden="true" />
      <span>{summary}</span>
    </>
  );

  return (
    <AnchoredPopover
      title="Project agents"
      label={`Project agents: ${summary}`}
      closeLabel="Close agents panel"
      trigger={trigger}
      triggerClassName="header-button sync-chip"
      prefer="below"
      triggerTitle="Project agents and Git synchronization"
      width={380}
      onOpen={refresh}
    >
      <div className="sync-panel" aria-busy={refreshing}>
        <div className="sync-repository">
          <strong>
            {repository?.owner}/{repository?.name}
          </strong>
          <code>
            {mainBranchName(status) ?? UNKNOWN_BRANCH}
            {shortCommit(main?.commit)}
          </code>
        </div>
        <p>
          {describeObservation(current, failed)}
          {checkedAt !== null && (
            <>
              {" Last checked "}
              <ActivityTime time={checkedAt} />.
            </>
          )}
        </p>
        {participants.length > 0 ? (
          <ul aria-label="Observed agents">
            {participants.map(participant => (
              <Participant key={participant.id} participant={participant} status={status} current={current} />
            ))}
          </ul>
        ) : (
          <EmptyNote>
            No participants have been observed for this project yet. Sync status will appear when a session or
            connected coding tool publishes a checkpoint.
          </EmptyNote>
        )}
        {!capabilities.participants && (
          <p>Agent registration is not available yet; this list may be incomplete.</p>
        )}
        <Button busy={refreshing && "Checking…"} onClick={refresh}>
          Refresh
        </Button>
      </div>
    </AnchoredPopover>
  );
}

interface ParticipantProps {
  readonly participant: SyncParticipant;
  readonly status: ProjectSyncStatus;
  readonly current: boolean;
}

function Participant({participant, status, current}: ParticipantProps) {
  const {kind, tool, branch, state, commit, ahead, behind, lastActivityAt} = participant;
  const label = participantSyncLabel(participant, current);
  const main = mainBranchName(status);
  const counts = [main, ahead, behind, commit].includes(null)
    ? "Ahead/behind unknown"
    : `${current ? "" : "Last observed: "}${ahead} ahead · ${behind} behind ${main}`;
  return (
    <li>
      <HarnessIcon harness={tool} />
      <strong>
        {kind === "hosted" ? "Hosted" : "External"} {HARNESS_LABELS[tool]}
      </strong>
      <span className={classNames("tag", LABEL_TONES[label])}>{label}</span>
      <code>{branchName(branch)}</code>
      <p>
        {counts}
        {shortCommit(commit)}
      </p>
      <p>
        Last activity <ActivityTime time={lastActivityAt} />
        {!current && state === "checks-failed" && " · Checks failed when last reported"}
      </p>
    </li>
  );
}
