import {useEffect, useRef, useState} from "react";
import * as z from "zod/mini";
import {withFallback} from "#shared/service/lenient.ts";
import {roomListSchema} from "#shared/service/records.ts";
import {RECENT_PROJECTS_PREFERENCE, readRecentProjects} from "../app/projects/recent-projects.ts";
import {api} from "../service/api.ts";
import {anyOf, onFocus, onOnline, onVisible} from "../state/wake-sources.ts";
import {persist} from "../storage/preferences.ts";
import {
  createProjectListLoader,
  initialRoomsState,
  type ProjectListLoader,
  type ProjectListState,
} from "./project-list-loader.ts";

const REFRESH_MS = 30_000;

const healthSchema = z.object({agentMode: withFallback(z.string(), "live")});

const cachedState = () => initialRoomsState(readRecentProjects());

export interface ProjectList extends ProjectListState {
  readonly refresh: () => void;
  /**
   * Stops loading while the window navigates to a project, because a late response would overwrite the cached list
   * that the navigation updates. Loading resumes if the component is still mounted afterwards.
   */
  readonly suspendDuring: (navigate: () => Promise<void>) => Promise<void>;
}

/** The account's projects: the cached list first, then the service's, polled. */
export function useProjectList(token: string): ProjectList {
  const [state, setState] = useState(cachedState);
  const [resumptions, setResumptions] = useState(0);
  const loader = useRef<ProjectListLoader>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: resuming needs a new loader
  useEffect(() => {
    const {refresh, dispose} = createProjectListLoader({
      initial: cachedState(),
      loadRooms: async signal => (await api("/rooms", {token, signal, schema: roomListSchema})).rooms,
      loadStatus: async signal => (await api("/health", {token, signal, schema: healthSchema})).agentMode,
      onChange(next) {
        setState(next);
        persist(RECENT_PROJECTS_PREFERENCE, next.rooms);
      },
    });
    loader.current = {refresh, dispose};
    void refresh();
    const timer = setInterval(refresh, REFRESH_MS);
    const unsubscribe = anyOf([onFocus, onOnline, onVisible])(refresh);
    return () => {
      dispose();
      clearInterval(timer);
      unsubscribe();
    };
  }, [token, resumptions]);

  return {
    ...state,
    refresh: () => void loader.current?.refresh(),
    async suspendDuring(navigate) {
      loader.current?.dispose();
      await navigate().finally(() => setResumptions(count => count + 1));
    },
  };
}
