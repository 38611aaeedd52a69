import {textOf} from "#shared/service/fields.ts";
import {
  type RoomSummary,
  roomListSchema,
  type SessionBundle,
  sessionBundleSchema,
} from "#shared/service/records.ts";
import {serverUrl} from "#src/lib/service/addresses.ts";
import {
  API_ACCEPT_HEADER,
  ApiError,
  api,
  apiPath,
  parseResponse,
  REQUEST_TIMEOUT_MS,
} from "#src/lib/service/api.ts";

/** Generous, because the response holds the whole room. */
export const OPEN_TIMEOUT_MS = 60_000;
const LINKED_OPEN_TIMEOUT_MS = 20_000;
const NOT_OPENED = "The linked project could not be opened.";

const openPath = (projectId: string) => apiPath`/rooms/${projectId}/open`;

export async function listProjects(token: string): Promise<readonly RoomSummary[]> {
  const {rooms} = await api("/rooms", {token, schema: roomListSchema, timeoutMs: REQUEST_TIMEOUT_MS});
  return rooms;
}

export interface OpenProjectOptions {
  readonly token?: string;
  readonly signal?: AbortSignal;
}

export async function openProject(
  projectId: string,
  options: OpenProjectOptions = {},
): Promise<SessionBundle> {
  return api(openPath(projectId), {
    method: "POST",
    body: {},
    schema: sessionBundleSchema,
    timeoutMs: OPEN_TIMEOUT_MS,
    ...options,
  });
}

/**
 * Opens the project behind a knowledge-page link, if the account is already a member. Bypasses the service client,
 * which would treat a refusal as an expired session.
 */
export async function openLinkedProject(
  projectId: string,
  token: string,
  stillValid: () => boolean,
): Promise<SessionBundle | undefined> {
  const projects = await listProjects(token);
  if (!stillValid() || !projects.some(project => project.id === projectId)) return undefined;
  const response = await fetch(`${serverUrl}/api${openPath(projectId)}`, {
    method: "POST",
    headers: {
      Accept: API_ACCEPT_HEADER,
      "Content-Type": "application/json",
      Authorization: `Bearer ${token}`,
    },
    credentials: "omit",
    body: "{}",
    signal: AbortSignal.timeout(LINKED_OPEN_TIMEOUT_MS),
  });
  if (!stillValid() || [401, 403, 404].includes(response.status)) return undefined;
  const body: unknown = await response.json();
  if (!response.ok) throw new ApiError(textOf(body, "error") ?? NOT_OPENED, response.status);
  return stillValid() ? parseResponse(sessionBundleSchema, body) : undefined;
}
