import {randomUUID} from "node:crypto";
import type {FullImportError, FullImportErrorCode} from "#shared/bridge/project-copies.ts";
import {
  type FullRepositoryCapability,
  MAX_CONCURRENT_CHUNKS,
  type ProjectUploadState,
  parseFullRepositoryCapability,
  parseUploadState,
  UPLOAD_ID,
} from "#shared/complete-copy/upload-protocol.ts";
import {fieldOf} from "#shared/service/fields.ts";
import type {GetOwner} from "#shell/account/account-transition.ts";
import {reportUnexpected} from "#shell/unexpected-errors.ts";
import {importError} from "../import-errors.ts";
import type {SessionReference} from "../jobs/import-state.ts";
import type {UploadJob} from "../jobs/job-files.ts";
import {abortError} from "../upload-control.ts";
import {abortableSleep, isNetworkError, REQUEST_TIMEOUTS} from "./http-exchange.ts";
import {committedUpload, isSessionGone, RETRY_STATUSES, type UploadSuccess} from "./responses.ts";
import type {RunContextOptions} from "./run-context.ts";
import {DEFAULT_UPLOAD_RETRY, type UploadRetryPolicy} from "./upload-retry.ts";
import {createUploadRoutes, type UploadRouteOptions} from "./upload-routes.ts";
import {type BeforeProjectUploadCreate, runUpload} from "./upload-run.ts";

/** Sockets beyond the lanes, so that a state request never queues behind a chunk. */
const SPARE_SOCKETS = 2;

export interface ProjectUploadClientOptions extends Omit<UploadRouteOptions, "maxSockets"> {
  /** Read before every request. */
  readonly getToken: GetOwner;
  readonly beforeCreate?: BeforeProjectUploadCreate;
  /** Chunks in flight, from 1 to 8; the session may allow fewer. Default: 2. */
  readonly concurrency?: number;
  readonly retry?: Partial<UploadRetryPolicy>;
  readonly appVersion?: string;
  readonly sleep?: typeof abortableSleep;
  readonly now?: () => number;
  readonly random?: () => number;
  readonly newImportId?: () => string;
}

interface QueryOptions {
  /** Default: the current token. */
  readonly token?: string | null;
  readonly signal?: AbortSignal;
}

export type CapabilityResult =
  | {readonly ok: true; readonly value: FullRepositoryCapability}
  | {readonly ok: false; readonly error: FullImportError};

export type StatusResult =
  | {readonly ok: true; readonly state: ProjectUploadState}
  | {readonly ok: false; readonly httpStatus?: number; readonly error: FullImportError};

export type CancelResult =
  {readonly committed: false} | {readonly committed: true; readonly value: UploadSuccess};

export type ProjectUploadClient = ReturnType<typeof createProjectUploadClient>;

const failure = (code: FullImportErrorCode) => ({ok: false, error: importError(code)}) as const;

function requestFailure(error: unknown, signal: AbortSignal | undefined, fallback: FullImportErrorCode) {
  if (signal?.aborted) return {ok: false, error: abortError(signal)} as const;
  if (isNetworkError(error)) return failure("NETWORK");
  reportUnexpected("Upload service", error);
  return failure(fallback);
}

function statusFailure(status: number, fallback: FullImportErrorCode) {
  if (status === 401) return failure("SIGNED_OUT");
  return failure(RETRY_STATUSES.has(status) ? "NETWORK" : fallback);
}

/** The client of the upload protocol. Its operations never reject. */
export function createProjectUploadClient({
  getToken,
  beforeCreate,
  concurrency: wantedLanes = 2,
  retry,
  appVersion = "",
  sleep = abortableSleep,
  now = Date.now,
  random = Math.random,
  newImportId = randomUUID,
  ...routeOptions
}: ProjectUploadClientOptions) {
  if (typeof getToken !== "function") throw new TypeError("The upload client needs getToken().");
  const concurrency = wantedLanes >= 1 ? Math.min(Math.trunc(wantedLanes), MAX_CONCURRENT_CHUNKS) : 1;
  const routes = createUploadRoutes({...routeOptions, maxSockets: concurrency + SPARE_SOCKETS});
  const policy = {...DEFAULT_UPLOAD_RETRY, ...retry};
  const settings = {routes, getToken, beforeCreate, concurrency, policy, appVersion};
  const dependencies = {sleep, now, random, newImportId};

  return {
    origin: routes.origin,

    async capabilities({token = getToken(), signal}: QueryOptions = {}): Promise<CapabilityResult> {
      if (!token) return failure("SIGNED_OUT");
      try {
        const {status, body} = await routes.capabilities({token, signal});
        const value = status === 200 && parseFullRepositoryCapability(fieldOf(body, "fullRepository"));
        return value ? {ok: true, value} : statusFailure(status, "SERVER_UNSUPPORTED");
      } catch (error) {
        return requestFailure(error, signal, "SERVER_UNSUPPORTED");
      }
    },

    /** Requests a session's state once, without retrying. */
    async status(uploadId: string, {token = getToken(), signal}: QueryOptions = {}): Promise<StatusResult> {
      if (!token) return failure("SIGNED_OUT");
      if (!UPLOAD_ID.test(uploadId)) return failure("INVALID_REQUEST");
      try {
        const response = await routes.state(uploadId, {token, signal});
        const state = response.status === 200 && parseUploadState(response.body);
        if (state) return {ok: true, state};
        const fallback = isSessionGone(response) ? "UPLOAD_EXPIRED" : "INTERNAL";
        return {...statusFailure(response.status, fallback), httpStatus: response.status};
      } catch (error) {
        return requestFailure(error, signal, "INTERNAL");
      }
    },

    /** Saves progress into the job as it goes. The caller settles the outcome. */
    runUpload: (
      job: UploadJob,
      {
        signal = new AbortController().signal,
        onProgress,
      }: Partial<Pick<RunContextOptions, "signal" | "onProgress">> = {},
    ) => runUpload({...settings, ...dependencies, job, signal, onProgress}),

    /** Deletes a job's session, best effort. If it has already committed, returns the project instead. */
    async cancelUpload({state}: {readonly state: SessionReference}): Promise<CancelResult> {
      const {importId, serviceOrigin, upload} = state;
      const token = getToken();
      if (!upload || !token || serviceOrigin !== routes.origin) return {committed: false};
      const call = {token, deadlineMs: REQUEST_TIMEOUTS.discardMs};
      try {
        if ((await routes.delete(upload.uploadId, call)).status !== 409) return {committed: false};
        const {status, body} = await routes.state(upload.uploadId, call);
        const session = status === 200 && parseUploadState(body);
        const value = session && committedUpload(importId, session);
        return value ? {committed: true, value} : {committed: false};
      } catch {
        // The service expires the session anyway.
        return {committed: false};
      }
    },

    close: routes.close,
  };
}
