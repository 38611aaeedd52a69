import * as z from "zod/mini";
import {
  booleanOrFalse,
  id,
  lenient,
  lenientNumber,
  lenientString,
  lenientTime,
  numberOrZero,
  numeric,
  opaqueValue,
  withFallback,
} from "#shared/service/lenient.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {formatDateTime} from "#src/lib/text/time.ts";

const retentionSchema = z.object({
  heldCheckpoints: numberOrZero,
  checkpointLimit: numeric,
  /** Older saves whose removal the provider has not confirmed yet. */
  pendingCleanup: numberOrZero,
  suspendedExpiryDays: withFallback(z.nullable(numeric), null),
  retainCheckpoints: numeric,
});
type CloudWorkspaceRetention = Readonly<z.infer<typeof retentionSchema>>;

export const cloudWorkspaceSchema = z.object({
  id,
  revision: numeric,
  state: z.enum(["starting", "ready", "saving", "suspended", "deleting", "recovery-required", "deleted"]),
  projectRevision: lenient(opaqueValue),
  lastSavedAt: lenientTime,
  /** When a ready workspace is suspended, or a suspended one removed. */
  expiresAt: lenientTime,
  error: lenientString,
  canRetry: booleanOrFalse,
  retention: lenient(retentionSchema),
});
export type CloudWorkspace = Readonly<z.infer<typeof cloudWorkspaceSchema>>;

export const cloudStatusSchema = z.object({
  enabled: z.boolean(),
  workspace: z.nullish(cloudWorkspaceSchema),
  /** Applies when the workspace has no policy of its own. */
  retention: lenient(retentionSchema),
  idleMinutes: lenientNumber,
  export: lenient(z.object({enabled: z.boolean(), reason: lenientString})),
});
export type CloudWorkspaceStatus = Readonly<z.infer<typeof cloudStatusSchema>>;

const CLOUD_WORKSPACE_STATE_LABELS: Readonly<Record<CloudWorkspace["state"], string>> = {
  starting: "Starting your computer",
  ready: "Computer ready",
  saving: "Saving your workspace",
  suspended: "Saved and suspended",
  deleting: "Deleting your workspace",
  "recovery-required": "Recovery needs attention",
  deleted: "Workspace deleted",
};

export const cloudStateLabel = ({state, lastSavedAt}: CloudWorkspace): string =>
  state === "suspended" && !lastSavedAt
    ? "Computer stopped before saving"
    : CLOUD_WORKSPACE_STATE_LABELS[state];

export function describeRetention(retention: CloudWorkspaceRetention): string {
  const {suspendedExpiryDays, checkpointLimit, retainCheckpoints} = retention;
  return suspendedExpiryDays === null
    ? `This preview keeps up to ${checkpointLimit} saves per workspace. At that limit, restoring pauses until you delete the workspace after preserving the files you need.`
    : `Your newest ${retainCheckpoints} saves are kept; older saves are removed automatically once the provider confirms their deletion. A suspended workspace is kept ${suspendedExpiryDays} days without a restore, then its computer and saves are removed.`;
}

export function describeSaves({projectRevision, lastSavedAt, retention}: CloudWorkspace): string {
  const cleanup = retention?.pendingCleanup && ` (${retention.pendingCleanup} awaiting confirmed removal)`;
  const parts = [
    projectRevision !== undefined && `Started from project revision ${projectRevision}`,
    lastSavedAt && `Saved ${formatDateTime(lastSavedAt)}`,
    retention && `${retention.heldCheckpoints} of ${retention.checkpointLimit} saves held${cleanup || ""}`,
  ];
  return parts.filter(Boolean).join(" · ");
}

export function describeExpiry({state, expiresAt}: CloudWorkspace): string | null {
  if (!expiresAt) return null;
  const time = formatDateTime(expiresAt);
  if (state === "ready") return `Saves and suspends at ${time}.`;
  return state === "suspended"
    ? `Kept until ${time} unless restored; then this computer and its saves are removed.`
    : null;
}

/** Null unless the workspace holds too many saves to be restored. */
export function describeRestorePause({state, retention}: CloudWorkspace): string | null {
  if (state !== "suspended" || !retention || retention.heldCheckpoints < retention.checkpointLimit)
    return null;
  const {checkpointLimit, pendingCleanup} = retention;
  const advice =
    pendingCleanup === 0
      ? "Delete this workspace after preserving the files you need, then create a new one."
      : `${countText(pendingCleanup, "older save is", "older saves are")} awaiting the provider’s confirmed removal; your saved data is retained. Try again shortly.`;
  return `Restoring is paused: this workspace holds its limit of ${checkpointLimit} saves. ${advice}`;
}
