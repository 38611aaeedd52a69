import type {ProjectSyncStatus, SyncParticipant} from "../project-sync-status.ts";

const COMMIT = "abcdef0123".repeat(4);

export const testParticipant = (fields: Partial<SyncParticipant> = {}): SyncParticipant => ({
  id: "agent",
  kind: "local",
  tool: "codex",
  branch: "refs/heads/tobble/work",
  lastActivityAt: 1,
  state: "working",
  commit: COMMIT,
  ahead: 2,
  behind: 0,
  ...fields,
});

/** A linked project that was observed just now. */
export const testSyncStatus = (fields: Partial<ProjectSyncStatus> = {}): ProjectSyncStatus => ({
  available: true,
  linked: true,
  repository: {id: 1, owner: "ada", name: "tides"},
  main: {ref: "refs/heads/main", commit: COMMIT},
  checkedAt: Date.now(),
  participants: [],
  capabilities: {sync: true, participants: true, convert: false},
  ...fields,
});
