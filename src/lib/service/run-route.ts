import {fieldOf, textOf} from "#shared/service/fields.ts";
import {ApiError} from "./api-error.ts";
import {apiPath} from "./api-path.ts";

/** Authorizes a request for one run. */
export const CAPABILITY_HEADER = "x-tobble-generation-capability";

const RUN_UNAVAILABLE = "The run source is unavailable. Try again.";
const RUN_BOUND_ROUTES = [
  /^\/rooms\/([^/?#]+)\/(?:cancel|steer)$/,
  /^\/rooms\/([^/?#]+)\/threads\/[^/?#]+\/questions\/[^/?#]+\/answer$/,
];

/** Returns the room's path segment if the request needs the run-route preflight. */
export function runBoundRoom(method: string, path: string): string | undefined {
  if (method !== "POST") return undefined;
  return RUN_BOUND_ROUTES.map(route => route.exec(path)?.[1]).find(room => room !== undefined);
}

export interface RunRoute {
  readonly capability?: string;
  /** The run's own encryption key, used instead of the service's. */
  readonly key?: unknown;
}

interface RunRouteRequest {
  readonly fetch: typeof globalThis.fetch;
  readonly serverUrl: string;
  readonly room: string;
  /** The URL of the main request. */
  readonly url: URL;
  readonly headers: Readonly<Record<string, string>>;
  readonly body: unknown;
  readonly isEncrypted: boolean;
  readonly signal: AbortSignal | undefined;
}

/** The preflight: fetches the run's capability and, for an encrypted request, its key. */
export async function findRunRoute(request: RunRouteRequest): Promise<RunRoute> {
  const {serverUrl, room, headers, signal} = request;
  const get = (address: string, sent: Readonly<Record<string, string>>) =>
    request.fetch(address, {headers: sent, credentials: "omit", redirect: "error", signal});

  const query = new URLSearchParams({path: request.url.pathname});
  const runId = fieldOf(request.body, "messageId") ?? fieldOf(request.body, "steerRunId");
  if (runId) query.set("runId", String(runId));
  const {"Content-Type": _, ...withoutContentType} = headers;
  const response = await get(`${serverUrl}/api/rooms/${room}/run-route?${query}`, withoutContentType);
  if (response.status === 404) return {};

  const route: unknown = await response.json();
  if (!response.ok)
    throw new ApiError(textOf(route, "error") ?? RUN_UNAVAILABLE, response.status, textOf(route, "code"));
  const capability = textOf(route, "capability");
  if (capability === undefined) return {};
  if (!request.isEncrypted) return {capability};

  const keyPath = apiPath`/runs/${String(fieldOf(route, "runId"))}/request-encryption`;
  const keyResponse = await get(`${serverUrl}/api${keyPath}`, {
    ...headers,
    [CAPABILITY_HEADER]: capability,
  });
  if (!keyResponse.ok) throw new ApiError(RUN_UNAVAILABLE, keyResponse.status);
  return {capability, key: await keyResponse.json()};
}
