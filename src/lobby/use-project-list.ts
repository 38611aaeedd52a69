import {useState} from "react";
import {type RoomSummary, roomListSchema} from "#shared/service/records.ts";
import {api} from "../lib/api.ts";
import {RECENT_PROJECTS_PREFERENCE, readRecentProjects} from "../lib/app/projects/recent-projects.ts";
import {useResource} from "../lib/state/use-resource.ts";
import {onFocus, onOnline, onVisible} from "../lib/state/wake-sources.ts";
import {persist} from "../lib/storage/preferences.ts";

const REFRESH_MS = 30_000;
const TIMEOUT_MS = 10_000;
const NOT_REFRESHED = "We couldn’t refresh your projects. Your saved projects are still here.";
const NOT_LOADED = "We couldn’t load your projects. Check your connection and try again.";

export interface ProjectList {
  readonly projects: readonly RoomSummary[];
  readonly isLoading: boolean;
  /** At least one load has succeeded. */
  readonly isLoaded: boolean;
  readonly error: string;
  readonly refresh: () => void;
}

/** The account's projects: the cached list first, then the service's, polled. */
export function useProjectList(token: string): ProjectList {
  const [cached] = useState(readRecentProjects);
  const {data, error, loading, refreshing, refresh} = useResource(
    [token],
    async signal => {
      const {rooms} = await api("/rooms", {token, signal, schema: roomListSchema});
      signal.throwIfAborted();
      persist(RECENT_PROJECTS_PREFERENCE, rooms);
      return rooms;
    },
    {interval: REFRESH_MS, timeoutMs: TIMEOUT_MS, wakeOn: [onFocus, onOnline, onVisible]},
  );
  const projects = data ?? cached;
  const failureText = projects.length ? NOT_REFRESHED : NOT_LOADED;
  return {
    projects,
    isLoading: loading || refreshing,
    isLoaded: data !== undefined,
    error: error && !refreshing ? failureText : "",
    refresh,
  };
}
