import {
  isSessionBundle,
  type RoomSummary,
  readRoomSummaries,
  type SessionBundle,
} from "../../../shared/service/records.ts";
import {type ApiOptions, api} from "./service-client.ts";

const UNREADABLE_PROJECT = "The project could not be read. Try again.";

/** A project in the service's answer to opening, creating or joining one. */
export function readSessionBundle(answer: unknown): SessionBundle {
  if (!isSessionBundle(answer)) throw new Error(UNREADABLE_PROJECT);
  return answer;
}

export async function openProject(
  projectId: string,
  options: Pick<ApiOptions, "token" | "signal"> = {},
): Promise<SessionBundle> {
  const path = `/rooms/${encodeURIComponent(projectId)}/open`;
  return readSessionBundle(await api(path, {...options, method: "POST", body: {}}));
}

/** The account's own list of its projects. */
export async function listProjects(
  options: Pick<ApiOptions, "token" | "signal"> = {},
): Promise<readonly RoomSummary[]> {
  return readRoomSummaries(await api("/rooms", options));
}
