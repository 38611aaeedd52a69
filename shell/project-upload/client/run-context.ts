import type {FullImportError, FullImportProgress} from "#shared/bridge/project-copies.ts";
import {type ProjectUploadState, parseUploadState} from "#shared/complete-copy/upload-protocol.ts";
import {isDiskFull} from "#shared/files/errno.ts";
import type {GetOwner} from "#shell/account/account-transition.ts";
import {diskFull} from "../import-errors.ts";
import {accountKeyOf, type ImportStatePatch, isTimestamp} from "../jobs/import-state.ts";
import {type UploadJob, updateImportJob} from "../jobs/job-files.ts";
import {stop, UploadInterrupt, UploadStop} from "../upload-control.ts";
import {createChunkLedger} from "./chunk-ledger.ts";
import type {DecodedResponse} from "./http-exchange.ts";
import {createPartReader} from "./part-reader.ts";
import {finalErrorOf, isServicePause, isSessionGone} from "./responses.ts";
import {createUploadRetry, transportFailure, type UploadRetryOptions} from "./upload-retry.ts";
import type {RouteCall, UploadRoutes} from "./upload-routes.ts";

const DISK_RETRY_MS = 5_000;

export interface RunContextOptions extends UploadRetryOptions {
  readonly job: UploadJob;
  readonly routes: UploadRoutes;
  readonly getToken: GetOwner;
  readonly concurrency: number;
  /** The caller's signal, which aborts requests and waits. */
  readonly signal: AbortSignal;
  readonly onProgress?: (progress: FullImportProgress) => void;
}

export type RunContext = ReturnType<typeof createRunContext>;

/** The state and the operations that the upload loop and the chunk lanes share during one run. */
export function createRunContext(options: RunContextOptions) {
  const {job, routes, getToken, concurrency, policy, now, sleep, signal, onProgress} = options;
  const retry = createUploadRetry(options);
  const ledger = createChunkLedger(job.state.parts);
  const reader = createPartReader(job);
  /** Why the run is waiting, if the user has to act. */
  let obstacle: FullImportError | undefined;

  /** Checked before every request, so that a run never continues under another account. */
  function currentToken(): string {
    const token = getToken() || stop("SIGNED_OUT");
    return token === job.token ? token : stop("ACCOUNT_CHANGED");
  }

  const credentials = (): RouteCall => ({token: currentToken(), signal});

  const uploadId = () => job.state.upload?.uploadId ?? stop("INTERNAL");

  /** Resets the backoff and binds the job to the token that the service just accepted. */
  function succeeded(): void {
    retry.succeeded();
    job.uploadToken = job.token;
    if (job.token) job.state = {...job.state, accountKey: accountKeyOf(job.token)};
  }

  /** Waits for space on a full disk, because ending the run would cost the whole copy. */
  async function save(patch: ImportStatePatch): Promise<void> {
    for (;;) {
      try {
        await updateImportJob(job, patch, now());
        break;
      } catch (error) {
        if (!isDiskFull(error)) throw error;
        obstacle = diskFull();
        emitProgress();
        await sleep(DISK_RETRY_MS, signal);
      }
    }
    if (!obstacle) return;
    obstacle = undefined;
    retry.succeeded();
    emitProgress();
  }

  const saveSession = ({uploadId, chunkBytes, expiresAt}: ProjectUploadState) =>
    save({upload: {uploadId, chunkBytes, expiresAt: isTimestamp(expiresAt) ? expiresAt : null}});

  function emitProgress(): void {
    const {importId, checkoutPath, stage} = job.state;
    const verifying = stage === "verifying";
    const completedBytes = ledger.completedBytes({verifying});
    try {
      onProgress?.({
        importId,
        checkoutPath,
        stage: verifying ? "verifying" : "uploading",
        fraction: verifying ? null : completedBytes / ledger.total,
        completedBytes,
        totalBytes: ledger.total,
        ...(obstacle && {error: obstacle}),
      });
    } catch {
      // A failing progress listener must not fail the upload.
    }
  }

  async function setStage(stage: "uploading" | "verifying"): Promise<void> {
    if (job.state.stage !== stage || job.state.error) await save({stage, error: undefined});
    emitProgress();
  }

  async function adoptState(state: ProjectUploadState, {merge = false} = {}): Promise<void> {
    ledger.adopt(state, {merge});
    reader.setChunkBytes(state.chunkBytes);
    const saved = job.state.upload;
    if (saved?.uploadId !== state.uploadId || saved.chunkBytes !== state.chunkBytes) await saveSession(state);
  }

  /** Handles a response that its route has no rule for: waits if it can be retried, and throws otherwise. */
  async function waitOrStop(response: DecodedResponse, waitSignal: AbortSignal): Promise<void> {
    const error = finalErrorOf(response);
    if (error) throw new UploadStop(error);
    await retry.retryWait(waitSignal, response.retryAfterMs, isServicePause(response));
  }

  /** Repeats a request until `interpret` returns a result or throws, or the run gives up. */
  async function requestWithRetry<Result>(
    send: () => Promise<DecodedResponse>,
    interpret: (response: DecodedResponse) => Promise<Result | undefined>,
    waitSignal = signal,
  ): Promise<Result> {
    for (;;) {
      const response = await send().catch(error => transportFailure(error, signal));
      const result = response ? await interpret(response) : undefined;
      if (result !== undefined) return result;
      await (response ? waitOrStop(response, waitSignal) : retry.retryWait(waitSignal));
    }
  }

  const fetchState = (waitSignal?: AbortSignal): Promise<ProjectUploadState> =>
    requestWithRetry(
      () => routes.state(uploadId(), credentials()),
      async response => {
        if (isSessionGone(response)) throw new UploadInterrupt({kind: "session-lost"});
        if (response.status !== 200) return undefined;
        const state = parseUploadState(response.body) ?? stop("INTERNAL");
        succeeded();
        return state;
      },
      waitSignal,
    );

  return {
    job,
    routes,
    policy,
    concurrency,
    signal,
    retry,
    ledger,
    reader,
    currentToken,
    credentials,
    uploadId,
    succeeded,
    save,
    saveSession,
    setStage,
    emitProgress,
    adoptState,
    waitOrStop,
    requestWithRetry,
    fetchState,
  };
}
