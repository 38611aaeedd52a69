import type {ReleaseCoordination, Room, Thread} from "#shared/service/records.ts";

export interface ReleaseSessionStatus {
  readonly status: "Working" | "Needs attention";
  readonly detail: string;
}

/** A session's status within an unfinished release, if it still takes part in one. */
export function releaseCoordinationStatus(
  coordination: ReleaseCoordination | undefined,
  threadId: string,
): ReleaseSessionStatus | undefined {
  if (!coordination?.coordinatorThreadId || coordination.status === "complete") return undefined;
  const isCoordinator = coordination.coordinatorThreadId === threadId;
  const participant = coordination.participants.find(entry => entry.threadId === threadId);
  if (!isCoordinator && (!participant || participant.status === "finished")) return undefined;

  if (coordination.status === "needs-attention")
    return {status: "Needs attention", detail: "Release needs attention in the coordinator session"};
  if (isCoordinator) return {status: "Working", detail: "Coordinating the release"};
  if (participant?.status === "preparing") return {status: "Working", detail: "Preparing the release"};
  return {status: "Working", detail: "Release in progress with the coordinator"};
}

/** The release's status line for its coordinator and participants. */
export function releaseCoordinationText(
  {releaseCoordination, activeRuns}: Pick<Room, "releaseCoordination" | "activeRuns">,
  threadId: string,
): string | undefined {
  if (!releaseCoordination?.coordinatorThreadId) return undefined;
  const {coordinatorThreadId, participants, publisher, status} = releaseCoordination;
  if (threadId !== coordinatorThreadId && !participants.some(entry => entry.threadId === threadId))
    return undefined;

  if (status === "complete") return "Release completed.";
  if (status === "needs-attention") return "Release needs attention in the Release coordinator session.";
  if (publisher && publisher.threadId !== coordinatorThreadId)
    return "Release coordinator is checking an earlier publication.";
  if (activeRuns.some(run => run.threadId === coordinatorThreadId))
    return "Release coordinator is consolidating the release.";
  if (status === "queued") return "Release coordinator is queued.";
  return "Release coordinator is waiting for session handoffs.";
}

export const isReleaseCoordinator = (thread: Thread): boolean => thread.automation === "release-coordinator";
