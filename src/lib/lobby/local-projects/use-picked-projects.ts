import {useState} from "react";
import type {DiscoveredProject} from "#shared/bridge/local-projects.ts";

export interface PickedProjects {
  readonly projects: readonly DiscoveredProject[];
  readonly add: (project: DiscoveredProject) => void;
}

/** The folders that this account chose in this window. The shell remembers them for later scans. */
export function usePickedProjects(accountId: string | undefined): PickedProjects {
  const [picked, setPicked] = useState<{accountId?: string; projects: readonly DiscoveredProject[]}>({
    projects: [],
  });
  const own = (state: typeof picked) => (state.accountId === accountId ? state.projects : []);
  return {
    projects: own(picked),
    add: project =>
      setPicked(state => ({
        accountId,
        projects: [...own(state).filter(({id}) => id !== project.id), project],
      })),
  };
}
