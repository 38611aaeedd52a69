import * as z from "zod/mini";
import {utf8Length} from "#shared/bytes/strict-text.ts";
import {serviceId} from "#shared/service/ids.ts";
import {apiPath} from "#src/lib/service/api.ts";
import {countText} from "#src/lib/text/text-limits.ts";

export const SYNC_REFRESH_MS = 30_000;
/** Holds the work of a project that was imported before it was linked to GitHub. */
export const IMPORTED_WORK_BRANCH = "refs/heads/tobble/imported-work";

const BRANCH_PREFIX = "refs/heads/";
const MAX_REF_BYTES = 255;
const MAX_PARTICIPANTS = 512;
const MAX_TIME_MS = 8_640_000_000_000_000;
const MAX_AGE_MS = 60_000;
const MAX_CLOCK_SKEW_MS = 30_000;

/** The rules of `git check-ref-format`, for a branch. */
export function isBranchRef(ref: string): boolean {
  return (
    ref.startsWith(BRANCH_PREFIX) &&
    ref.isWellFormed() &&
    utf8Length(ref) <= MAX_REF_BYTES &&
    !/[\x00-\x20\x7f~^:?*[\\]|\.\.|@\{|\.$/.test(ref) &&
    ref.split("/").every(part => part !== "" && !part.startsWith(".") && !part.endsWith(".lock"))
  );
}

export const commitIdSchema = z.string().check(z.regex(/^(?!0{40})[0-9a-f]{40}$/));
const time = z.int().check(z.gte(1), z.lte(MAX_TIME_MS));
const commitCount = z.nullable(z.int().check(z.gte(0)));
const repositoryPart = z.string().check(z.minLength(1), z.maxLength(100));

const participantSchema = z.object({
  id: serviceId,
  kind: z.enum(["local", "hosted"]),
  tool: z.enum(["claude-code", "codex", "opencode", "pi"]),
  branch: z.string().check(
    z.regex(/^refs\/heads\/tobble\/[A-Za-z0-9][\w/-]{0,199}$/),
    z.refine(branch => !/\/\/|\/$/.test(branch) && branch !== IMPORTED_WORK_BRANCH),
  ),
  lastActivityAt: time,
  state: z.enum(["working", "checks-failed"]),
  commit: z.nullable(commitIdSchema),
  ahead: commitCount,
  behind: commitCount,
});
export type SyncParticipant = Readonly<z.infer<typeof participantSchema>>;

const projectConversionSchema = z.object({
  state: z.enum(["none", "pending", "complete"]),
  branch: z.nullable(z.literal(IMPORTED_WORK_BRANCH)),
  commit: z.nullable(commitIdSchema),
});
export type ProjectConversion = Readonly<z.infer<typeof projectConversionSchema>>;

/** Deliberately strict: dropping one bad participant could report a project as up to date when it is not. */
export const PROJECT_SYNC_STATUS_SCHEMA = z
  .object({
    available: z.boolean(),
    linked: z.boolean(),
    repository: z.nullable(
      z.object({id: z.int().check(z.gte(1)), owner: repositoryPart, name: repositoryPart}),
    ),
    main: z.nullable(z.object({ref: z.string().check(z.refine(isBranchRef)), commit: commitIdSchema})),
    checkedAt: z.nullable(time),
    participants: z.array(participantSchema).check(z.maxLength(MAX_PARTICIPANTS)),
    conversion: z.optional(projectConversionSchema),
    capabilities: z.object({sync: z.boolean(), participants: z.boolean(), convert: z.boolean()}),
  })
  .check(z.refine(status => !status.linked || status.repository !== null));
export type ProjectSyncStatus = Readonly<z.infer<typeof PROJECT_SYNC_STATUS_SCHEMA>>;

export const syncStatusPath = (projectId: string): string =>
  apiPath`/tobble/projects/${projectId}/sync?baseline=default`;

export const branchName = (ref: string): string => ref.slice(BRANCH_PREFIX.length);

export const mainBranchName = ({main}: ProjectSyncStatus): string | null => main && branchName(main.ref);

/** Whether the service observed the repository recently enough to trust the counts. */
export function isSyncStatusCurrent(status: ProjectSyncStatus, now: number): boolean {
  const {available, linked, capabilities, main, checkedAt} = status;
  if (!available || !linked || !capabilities.sync || !main || checkedAt === null) return false;
  return checkedAt <= now + MAX_CLOCK_SKEW_MS && now - checkedAt <= MAX_AGE_MS;
}

export type SyncLabel = "Status unknown" | "Checks failed" | "Landed" | "Needs rebase" | "Working";

export function participantSyncLabel(participant: SyncParticipant, current: boolean): SyncLabel {
  const {state, commit, ahead, behind} = participant;
  if (!current || commit === null || ahead === null || behind === null) return "Status unknown";
  if (state === "checks-failed") return "Checks failed";
  if (ahead === 0) return "Landed";
  return behind > 0 ? "Needs rebase" : "Working";
}

export const UNKNOWN_BRANCH = "default branch unknown";

export function describeSyncSummary(status: ProjectSyncStatus, current: boolean, failed: boolean): string {
  const branch = mainBranchName(status);
  if (failed) return `${branch ?? UNKNOWN_BRANCH} · sync status unavailable`;
  if (branch === null) return UNKNOWN_BRANCH;
  const labels = status.participants.map(participant => participantSyncLabel(participant, current));
  if (!current || labels.includes("Status unknown")) return `${branch} · status unknown`;
  if (labels.length === 0) return `${branch} · no agents observed`;

  const working = labels.filter(label => label === "Working").length;
  const stuck = labels.filter(label => label === "Checks failed" || label === "Needs rebase").length;
  const parts = [
    working > 0 && `${countText(working, "agent")} working`,
    stuck > 0 && `${countText(stuck, "needs", "need")} attention`,
  ];
  return parts.filter(Boolean).join(" · ") || `${branch} · up to date`;
}
