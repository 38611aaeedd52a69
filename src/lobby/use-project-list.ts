import {useCallback, useEffect, useState} from "react";
import {type RoomSummary, roomListSchema} from "#shared/service/records.ts";
import {api} from "../lib/api.ts";
import {RECENT_PROJECTS_PREFERENCE, readRecentProjects} from "../lib/app/projects/recent-projects.ts";
import {persist} from "../lib/storage/preferences.ts";

const REFRESH_MS = 30_000;
const TIMEOUT_MS = 10_000;
const NOT_REFRESHED = "We couldn’t refresh your projects. Your saved projects are still here.";
const NOT_LOADED = "We couldn’t load your projects. Check your connection and try again.";

export interface ProjectList {
  readonly projects: readonly RoomSummary[];
  readonly isLoading: boolean;
  /** The service has answered at least once. */
  readonly isLoaded: boolean;
  readonly error: string;
  readonly refresh: () => void;
}

/** The account's projects: those known on this device at once, then the service's word, kept fresh. */
export function useProjectList(token: string): ProjectList {
  const [state, setState] = useState(() => ({
    projects: readRecentProjects(),
    isLoading: true,
    isLoaded: false,
    error: "",
  }));

  const refresh = useCallback(async () => {
    setState(known => ({...known, isLoading: true, error: ""}));
    try {
      const {rooms: projects} = await api("/rooms", {token, timeoutMs: TIMEOUT_MS, schema: roomListSchema});
      persist(RECENT_PROJECTS_PREFERENCE, projects);
      setState({projects, isLoading: false, isLoaded: true, error: ""});
    } catch {
      setState(known => ({
        ...known,
        isLoading: false,
        error: known.projects.length ? NOT_REFRESHED : NOT_LOADED,
      }));
    }
  }, [token]);

  useEffect(() => {
    const look = () => void refresh();
    const lookWhenVisible = () => document.visibilityState === "visible" && look();
    look();
    const timer = setInterval(look, REFRESH_MS);
    const stop = new AbortController();
    window.addEventListener("focus", look, {signal: stop.signal});
    window.addEventListener("online", look, {signal: stop.signal});
    document.addEventListener("visibilitychange", lookWhenVisible, {signal: stop.signal});
    return () => {
      clearInterval(timer);
      stop.abort();
    };
  }, [refresh]);

  return {...state, refresh};
}
