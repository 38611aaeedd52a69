import {useEffect, useEffectEvent, useRef, useState} from "react";
import type {WindowsState} from "#shared/bridge/windows.ts";
import type {RoomSummary} from "#shared/service/records.ts";
import {railShortcutLabel} from "../lib/app/projects/project-shortcuts.ts";
import {UNTITLED_PROJECT} from "../lib/app/projects/recent-projects.ts";
import {type RoomSignal, signalRoom} from "../lib/app/windows/background-polling.ts";
import {native} from "../lib/bridge.ts";
import {isElementVisible} from "../lib/focus.ts";
import {useEventListener} from "../lib/state/use-event-listener.ts";
import {useTimeout} from "../lib/state/use-timeout.ts";
import type {ProjectRailEntry} from "../lib/workspace/rail/rail-entries.ts";
import type {SwitcherProject} from "../lib/workspace/rail/switcher-menu.ts";
import type {ProjectRailController} from "../lib/workspace/rail/use-project-rail.ts";
import type {RootState, RootStore} from "./root-state.ts";

const RECENT_ORDER_MAX = 32;
const RAIL_ADD_DEFER_MS = 60_000;

export function isRailVisible(): boolean {
  const rail = document.querySelector(".project-rail");
  return rail !== null && isElementVisible(rail);
}

const isElsewhere = (projectId: string, currentId: string | null, windows: WindowsState) =>
  projectId !== currentId && windows.claims.some(claim => claim.projectId === projectId);

export interface RailView {
  readonly rail: ProjectRailController;
  readonly windows: WindowsState;
  readonly currentId: string | null;
}

export function railEntries(
  {rail, windows, currentId}: RailView,
  {openingProjectId}: RootState,
  highlightedId: string | null,
): readonly ProjectRailEntry[] {
  return rail.items.map(({id, name}, index) => ({
    id,
    name,
    mark: rail.marks.get(id) ?? null,
    current: id === currentId,
    loading: id === openingProjectId,
    highlighted: id === highlightedId,
    ...(native && {shortcut: railShortcutLabel(index, rail.items.length)}),
    elsewhere: isElsewhere(id, currentId, windows),
  }));
}

/** Rail projects first, then the rest of the account's. */
export function switcherProjects(
  {rail, windows, currentId}: RailView,
  projects: readonly RoomSummary[],
  archivedIds: readonly string[],
): readonly SwitcherProject[] {
  const byId = new Map([...projects, ...rail.items].map(({id, name}) => [id, name]));
  const ids = new Set([...rail.items, ...projects].map(({id}) => id));
  return [...ids].map(id => ({
    id,
    name: byId.get(id) || UNTITLED_PROJECT,
    mark: rail.marks.get(id) ?? null,
    current: id === currentId,
    archived: archivedIds.includes(id),
    elsewhere: isElsewhere(id, currentId, windows),
  }));
}

/** Reports opened and viewed projects to the rail. Returns a ref to this window's projects in MRU order. */
export function useRailTracking(root: RootStore, state: RootState, rail: ProjectRailController) {
  const recentOrder = useRef<readonly string[]>([]);
  const {session, deferredProject} = state;
  const accountId = state.account?.user.id;
  const projectId = session?.room.id;
  const projectName = session?.room.name ?? "";
  const isTracked = rail.ready && accountId !== undefined;

  const view = useEffectEvent((id: string, opened: boolean) => rail.view(id, opened));
  useEffect(() => {
    if (!isTracked || !projectId) return;
    const others = recentOrder.current.filter(id => id !== projectId);
    recentOrder.current = [projectId, ...others].slice(0, RECENT_ORDER_MAX);
    view(projectId, true);
    return () => view(projectId, false);
  }, [isTracked, projectId]);

  const add = useEffectEvent((id: string) => rail.add({id, name: projectName}));
  const isDeferred = deferredProject !== null && deferredProject.id === projectId;
  useEffect(() => {
    if (!isTracked || !projectId || isDeferred) return;
    add(projectId);
    view(projectId, true);
  }, [isTracked, projectId, isDeferred]);

  useTimeout(deferredProject, RAIL_ADD_DEFER_MS, () => root.patch({deferredProject: null}));

  return recentOrder;
}

/** The screen-reader announcement for when another project needs attention and the rail is hidden. */
export function useAttentionAnnouncement({attention}: ProjectRailController): string {
  const [announcedId, setAnnouncedId] = useState<string>();
  const known = useRef(attention);
  useEffect(() => {
    const added = attention.find(({id}) => !known.current.some(project => project.id === id));
    known.current = attention;
    if (added && !isRailVisible()) setAnnouncedId(added.id);
  }, [attention]);
  const announced = attention.find(({id}) => id === announcedId);
  return announced ? `Another project needs you: ${announced.name || UNTITLED_PROJECT}` : "";
}

/** Wakes the open project's pollers, which slow down while other windows are open. */
export function useRoomSignals({rail, windows, currentId}: RailView): void {
  const own = rail.ownProjects?.find(project => project.id === currentId);
  const activity = own && `${own.activeRuns}:${own.waitingQuestions}`;
  const hasOthers = windows.count > 0;

  const signal = (kind: RoomSignal) => {
    if (hasOthers && currentId) signalRoom(currentId, kind);
  };
  const signalActivity = useEffectEvent(() => signal("activity"));
  const known = useRef({currentId, activity});
  useEffect(() => {
    const previous = known.current;
    known.current = {currentId, activity};
    if (previous.currentId === currentId && previous.activity !== activity) signalActivity();
  }, [currentId, activity]);
  useEventListener(window, "focus", () => signal("focus"));
}
