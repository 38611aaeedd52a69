import {useEffect, useEffectEvent, useMemo, useRef} from "react";
import type {WindowsState} from "#shared/bridge/windows.ts";
import {createStore} from "#src/lib/state/store.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {isPageVisible, onVisible} from "#src/lib/state/wake-sources.ts";
import {
  computeRailMarks,
  isAttentionMark,
  lastRunEndedAtFor,
  type ProjectActivity,
  type RailMark,
} from "./rail-marks.ts";
import {
  addRailProject,
  baselineRailRunsSeen,
  EMPTY_RAIL,
  markRailRunSeen,
  moveRailProject,
  type NamedProject,
  type ProjectRailItem,
  pruneRail,
  refreshRailNames,
  removeRailProject,
  viewRailProject,
} from "./rail-state.ts";
import {createRailStore} from "./rail-store.ts";

export interface ProjectRailInputs {
  readonly accountId?: string;
  /** The project open in this window. */
  readonly currentId: string | null;
  /** Seeds the account's first rail on this device. */
  readonly recent: () => readonly NamedProject[];
  /** Undefined while the party socket is disconnected: then nothing is marked or pruned. */
  readonly ownProjects?: readonly ProjectActivity[];
  readonly windows: WindowsState;
  readonly windowsLoaded: boolean;
}

/** The account's open projects on this device. */
export interface ProjectRailController {
  readonly items: readonly ProjectRailItem[];
  readonly marks: ReadonlyMap<string, RailMark | null>;
  /** The items whose mark needs the user. */
  readonly attention: readonly ProjectRailItem[];
  /** The account's stored rail has loaded. */
  readonly ready: boolean;
  readonly ownProjects?: readonly ProjectActivity[];
  readonly add: (project: NamedProject) => void;
  readonly remove: (projectId: string) => void;
  readonly move: (projectId: string, index: number) => void;
  /** Marks the project as viewed now, and after a switch also as opened. */
  readonly view: (projectId: string, fromSwitch?: boolean) => void;
  readonly refreshNames: (projects: readonly NamedProject[]) => void;
  readonly seed: (projects: readonly NamedProject[]) => void;
}

const SIGNED_OUT = createStore(null);

export function useProjectRail(inputs: ProjectRailInputs): ProjectRailController {
  const {accountId, currentId, ownProjects, windows, windowsLoaded} = inputs;
  const latest = useLatest(inputs);
  const rail = useMemo(
    () => (accountId ? createRailStore({accountId, currentId: () => latest.current.currentId}) : null),
    [accountId, latest],
  );
  useEffect(() => rail?.start(latest.current.recent()), [rail, latest]);
  const loaded = useStore(rail ?? SIGNED_OUT);
  const {items} = loaded ?? EMPTY_RAIL;
  const isLive = loaded !== null && ownProjects !== undefined;
  const seenOf = (id: string) => lastRunEndedAtFor(id, latest.current.ownProjects);

  const hasUntracked = items.some(item => item.seenRunEndedAt === undefined);
  useEffect(() => {
    if (isLive && hasUntracked)
      rail?.update(state => baselineRailRunsSeen(state, id => lastRunEndedAtFor(id, ownProjects)));
  }, [rail, isLive, hasUntracked, ownProjects]);

  // A run that ends while the user is looking at its project counts as seen.
  useEffect(() => {
    if (!isLive || !currentId) return;
    const markSeen = () =>
      rail?.update(state => markRailRunSeen(state, currentId, lastRunEndedAtFor(currentId, ownProjects)));
    if (isPageVisible()) markSeen();
    return onVisible(markSeen);
  }, [rail, isLive, currentId, ownProjects]);

  const prunedAccounts = useRef(new Set<string>());
  const prune = useEffectEvent(() => {
    const inUse = new Set([
      currentId,
      ...(ownProjects ?? [])
        .filter(project => project.activeRuns > 0 || project.waitingQuestions > 0)
        .map(({id}) => id),
      ...windows.claims.map(claim => claim.projectId),
    ]);
    rail?.update(state => pruneRail(state, Date.now(), id => inUse.has(id)));
  });
  useEffect(() => {
    if (!accountId || !isLive || !windowsLoaded || prunedAccounts.current.has(accountId)) return;
    prunedAccounts.current.add(accountId);
    prune();
  }, [accountId, isLive, windowsLoaded]);

  const marks = computeRailMarks(items, ownProjects, currentId, windows);

  return {
    items,
    marks,
    attention: items.filter(({id}) => isAttentionMark(marks.get(id))),
    ready: loaded !== null,
    ownProjects,
    add: project => rail?.update(state => addRailProject(state, project, Date.now(), seenOf(project.id))),
    remove: id => rail?.update(state => removeRailProject(state, id)),
    move: (id, index) => rail?.update(state => moveRailProject(state, id, index)),
    view: (id, fromSwitch = false) =>
      rail?.update(state => viewRailProject(state, id, Date.now(), seenOf(id), fromSwitch)),
    refreshNames: projects => rail?.update(state => refreshRailNames(state, projects)),
    seed: projects => rail?.seed(projects),
  };
}
