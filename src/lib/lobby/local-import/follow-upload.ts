import * as z from "zod/mini";
import type {FullImportResult} from "#shared/bridge/project-copies.ts";
import {id, nonEmptyString} from "#shared/service/lenient.ts";
import {type SessionBundle, sessionBundleSchema} from "#shared/service/records.ts";
import {type ImportBridge, type ImportCheckout, ignoreFailure} from "./import-bridge.ts";
import {ImportCancelled, ImportFailure, ImportStopped, type StepGuard} from "./import-failures.ts";
import {type ImportStage, uploadStageFor} from "./import-stages.ts";

const NOT_OPENABLE = "The project was copied, but Lumora could not open it. Try again.";

const list = z.array(z.unknown());
const count = z.int().check(z.gte(0));

const resultShape = z.object({
  importId: nonEmptyString,
  roomId: nonEmptyString,
  /** Stricter than `sessionBundleSchema`, which accepts null lists and a missing invitation code. */
  bundle: z.object({
    room: z.object({id, threads: list, messages: list}),
    member: z.object({id}),
    token: z.string(),
    inviteCode: z.string(),
  }),
  receipt: z.object({
    fileCount: count,
    totalBytes: count,
    commitCount: count,
    refCount: count,
    uploadedBytes: count,
    withheld: list,
    filteredNotCopied: z.optional(list),
    foldersNotCopied: z.optional(list),
    historyHoldsWithheld: z.optional(list),
    contentWithheld: z.optional(list),
  }),
});

function isImportResult(value: unknown): boolean {
  const {data} = resultShape.safeParse(value);
  return data !== undefined && data.bundle.room.id === data.roomId;
}

export interface FollowUploadOptions extends StepGuard {
  readonly bridge: ImportBridge;
  readonly checkout: ImportCheckout;
  /** Resumes this upload instead of starting a copy. */
  readonly resumeImportId?: string;
  readonly onStage: (stage: ImportStage) => void;
  /** The shell may renew the id during the upload. */
  readonly onImportId?: (importId: string) => void;
}

type FinishedUpload = Omit<Extract<FullImportResult, {ok: true}>["value"], "bundle"> & {
  readonly bundle: SessionBundle;
};

/**
 * Starts, joins or resumes the shell's upload of a checkout and reports its progress.
 *
 * Cancelling deletes the shell's job, so only a user's abort does. After an account change, or an abort with an
 * `ImportStopped` reason, the upload is left for the shell to pause.
 */
export async function followUpload(options: FollowUploadOptions): Promise<FinishedUpload> {
  const {signal, isSameAccount} = options;
  const response = await awaitShell(options);
  if (!response.ok) {
    const {code} = response.error;
    if (signal.aborted || code === "CANCELLED") throw new ImportCancelled();
    // With `ACCOUNT_CHANGED`, the copy belongs to an earlier sign-in, and the message says what to do.
    if (code === "SIGNED_OUT" || !isSameAccount()) throw new ImportStopped();
    throw new ImportFailure(response.error);
  }
  const bundle = isImportResult(response.value) && sessionBundleSchema.safeParse(response.value.bundle).data;
  if (!bundle) throw new Error(NOT_OPENABLE);
  if (!isSameAccount()) throw new ImportStopped();
  return {...response.value, bundle};
}

async function awaitShell(options: FollowUploadOptions): Promise<FullImportResult> {
  const {bridge, checkout, resumeImportId, signal, isSameAccount, onStage, onImportId} = options;
  const cancelledIds = new Set<string>();
  let importId = resumeImportId;
  let lastPercent = 0;

  /** Does nothing until the id is known; the next progress event tries again. */
  const cancel = () => {
    if (signal.reason instanceof ImportStopped || !isSameAccount()) return;
    if (!importId || cancelledIds.has(importId)) return;
    cancelledIds.add(importId);
    bridge.cancelProjectUpload(importId).catch(ignoreFailure);
  };

  const unsubscribe = bridge.onProjectUploadProgress(event => {
    if (event.checkoutPath !== checkout.path) return;
    if (event.importId && event.importId !== importId) {
      importId = event.importId;
      onImportId?.(importId);
    }
    if (signal.aborted) return cancel();
    const stage = uploadStageFor(event, lastPercent);
    if (stage?.stage === "copying-files") lastPercent = stage.percent ?? 0;
    if (stage) onStage(stage);
  });
  signal.addEventListener("abort", cancel);

  try {
    return await (resumeImportId
      ? bridge.resumeProjectUpload(resumeImportId)
      : bridge.exportFullProject(checkout.id));
  } finally {
    unsubscribe();
    signal.removeEventListener("abort", cancel);
  }
}
