import {fieldOf, textOf} from "#shared/service/fields.ts";
import {getAccountToken} from "../account/account-token.ts";
import {announceSessionExpired} from "../account/session-expired.ts";
import {startAskLatencyProbe} from "../app/telemetry/ask-latency.ts";
import {serverUrl as resolvedServerUrl} from "./addresses.ts";
import {ApiError} from "./api-error.ts";
import {ENCRYPTED_BODY_TYPE, encryptRequestBody, isEncryptedRequest} from "./request-encryption.ts";
import {fetchRequestEncryptionKey} from "./request-keys.ts";
import {CAPABILITY_HEADER, findRunRoute, runBoundRoom} from "./run-route.ts";

export const API_ACCEPT_HEADER =
  "application/json, application/vnd.lumora.repository-v1+json, application/vnd.lumora.repository-v2+json";

const LOST_CONNECTION = "Failed to fetch";
const NO_ANSWER_IN_TIME = "Your account server did not respond in time. Check your connection and try again.";
const NOT_ENCRYPTED = "Your message could not be encrypted securely. Check your connection and try again.";
const SERVICE_UNAVAILABLE =
  "Your account server is unavailable. Your details are still here; try again in a moment.";
const ACTION_FAILED = "That didn’t work. Please try again.";

export interface ApiOptions {
  /** GET when absent. */
  readonly method?: string;
  /** The current account's when absent. */
  readonly token?: string | null;
  /** Any JSON value. */
  readonly body?: unknown;
  readonly signal?: AbortSignal;
}

export interface DownloadedFile {
  readonly blob: Blob;
  readonly filename: string;
}

interface ServiceClientOptions {
  readonly serverUrl?: string;
  readonly fetch?: typeof globalThis.fetch;
  readonly currentToken?: () => string | null;
  readonly onSessionExpired?: () => void;
  readonly startProbe?: typeof startAskLatencyProbe;
  readonly fetchServiceKey?: typeof fetchRequestEncryptionKey;
}

function parsedOrEmpty(text: string): unknown {
  try {
    return JSON.parse(text) ?? {};
  } catch {
    return {};
  }
}

/** A transport's failure as callers know it: their own abort unchanged, all else as a lost connection. */
function transportFailure(error: unknown, signal: AbortSignal | undefined): unknown {
  return signal?.aborted ? signal.reason : new TypeError(LOST_CONNECTION, {cause: error});
}

function isTimeLimit(reason: unknown): boolean {
  return reason instanceof DOMException && reason.name === "TimeoutError";
}

/** The name that a download's answer gives its file, in either of the two forms. */
export function downloadedFileName(contentDisposition: string | null): string {
  const match = /(?:^|;)\s*(?:filename\*=UTF-8''([^;]+)|filename="?([^";]+)"?)/i.exec(
    contentDisposition ?? "",
  );
  const name = (match?.[1] ?? match?.[2])?.trim();
  if (!name) return "download";
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}

/** Every request of the interface to the service's HTTP interface. Nothing is repeated here. */
export function createServiceClient({
  serverUrl = resolvedServerUrl,
  fetch = (...request) => globalThis.fetch(...request),
  currentToken = getAccountToken,
  onSessionExpired = announceSessionExpired,
  startProbe = startAskLatencyProbe,
  fetchServiceKey = fetchRequestEncryptionKey,
}: ServiceClientOptions = {}) {
  /** A request of another account, or one whose token was replaced meanwhile, ends nobody's session. */
  const endSessionOn401 = (status: number, token: string | null) => {
    if (status === 401 && token && token === currentToken()) onSessionExpired();
  };

  const encrypt = async (
    body: string,
    method: string,
    url: URL,
    authorization: string,
    runKey: unknown,
    signal: AbortSignal | undefined,
  ): Promise<string> => {
    try {
      signal?.throwIfAborted();
      const key = runKey ?? (await fetchServiceKey(url.origin, {signal}));
      signal?.throwIfAborted();
      const binding = {method, path: url.pathname + url.search, authorization};
      const encrypted = await encryptRequestBody(new TextEncoder().encode(body), binding, key);
      signal?.throwIfAborted();
      return encrypted;
    } catch (error) {
      throw signal?.aborted ? signal.reason : new Error(NOT_ENCRYPTED, {cause: error});
    }
  };

  /** Sends a request to a path below the service's `/api` and answers its JSON, or an empty record. */
  const api = async (path: string, options: ApiOptions = {}): Promise<unknown> => {
    const {body, signal} = options;
    const answered = startProbe(path, options.method, body);
    const token = options.token || currentToken();
    const method = (options.method ?? "GET").toUpperCase();
    const url = new URL(`${serverUrl}/api${path}`);
    const authorization = token ? `Bearer ${token}` : "";
    const headers: Record<string, string> = {
      Accept: API_ACCEPT_HEADER,
      "Content-Type": "application/json",
      ...(authorization && {Authorization: authorization}),
    };

    const isEncrypted = isEncryptedRequest(method, url.pathname + url.search);
    const room = runBoundRoom(method, path);
    const route =
      room === undefined
        ? {}
        : await findRunRoute({fetch, serverUrl, room, url, headers, body, isEncrypted, signal});
    if (route.capability !== undefined) headers[CAPABILITY_HEADER] = route.capability;

    let content = body === undefined ? undefined : JSON.stringify(body);
    if (content !== undefined && isEncrypted) {
      content = await encrypt(content, method, url, authorization, route.key, signal);
      headers["Content-Type"] = ENCRYPTED_BODY_TYPE;
    }

    let response: Response;
    let text: string;
    try {
      response = await fetch(url, {
        method,
        headers,
        body: content,
        credentials: "omit",
        redirect: room === undefined ? "follow" : "error",
        signal,
      });
      text = await response.text();
    } catch (error) {
      const failure = transportFailure(error, signal);
      throw isTimeLimit(failure) ? new Error(NO_ANSWER_IN_TIME, {cause: error}) : failure;
    }

    const answer = parsedOrEmpty(text);
    if (!response.ok) {
      if (!path.startsWith("/auth/")) endSessionOn401(response.status, token);
      const message = textOf(answer, "error") ?? fieldOf(answer, "message");
      throw new ApiError(
        String(message ?? `Request failed (${response.status}). Try again.`),
        response.status,
        textOf(answer, "code"),
      );
    }
    answered?.(answer);
    return answer;
  };

  return {
    api,

    /** A request to one of the account's own routes: a GET without a body, else a POST. */
    authApi: (path: string, body?: unknown): Promise<unknown> =>
      api(`/auth${path}`, body === undefined ? {} : {method: "POST", body}),

    async downloadApiFile(
      path: string,
      options: Pick<ApiOptions, "token" | "signal"> = {},
    ): Promise<DownloadedFile> {
      const token = options.token || currentToken();
      try {
        const response = await fetch(`${serverUrl}/api${path}`, {
          headers: {Accept: API_ACCEPT_HEADER, ...(token && {Authorization: `Bearer ${token}`})},
          credentials: "omit",
          signal: options.signal,
        });
        if (response.ok)
          return {
            blob: await response.blob(),
            filename: downloadedFileName(response.headers.get("Content-Disposition")),
          };
        const answer = parsedOrEmpty(await response.text());
        endSessionOn401(response.status, token);
        throw new ApiError(
          textOf(answer, "error") ?? `Download failed (${response.status}). Try again.`,
          response.status,
          textOf(answer, "code"),
        );
      } catch (error) {
        throw error instanceof ApiError ? error : transportFailure(error, options.signal);
      }
    },
  };
}

export const {api, authApi, downloadApiFile} = createServiceClient();

/** What to tell the user about a failed account request. */
export function accountErrorText(error: unknown): string {
  if (!(error instanceof Error)) return ACTION_FAILED;
  return error.message === LOST_CONNECTION ? SERVICE_UNAVAILABLE : error.message;
}
