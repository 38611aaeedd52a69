import {createStore, type ReadableStore} from "#src/lib/state/store.ts";
import {readArchivedProjects, subscribeArchivedProjects} from "#src/lib/storage/archived-projects.ts";
import {patchPreferences, preferencesKey, readPreferences} from "#src/lib/storage/preference-records.ts";
import {
  EMPTY_RAIL,
  type NamedProject,
  type ProjectRailState,
  parseProjectRail,
  sameRail,
  seedRail,
  withoutArchivedProjects,
} from "./rail-state.ts";

const RAIL_PREFERENCE_AREA = "project-rail";
const DEVICE_SCOPE = "device";
const SEEDED_SCOPE = "seeded";

/** Holds null until it has started. */
export interface RailStore extends ReadableStore<ProjectRailState | null> {
  /** Loads the rail, or seeds it from the recent projects, and follows other windows. Returns a stop function. */
  readonly start: (recent: readonly NamedProject[]) => () => void;
  /** Applies the operation to the stored rail, which may be newer than this window's. */
  readonly update: (operation: (state: ProjectRailState) => ProjectRailState) => void;
  /** Fills the rail from the account's project list, once per device. */
  readonly seed: (projects: readonly NamedProject[]) => void;
}

export interface RailStoreOptions {
  readonly accountId: string;
  /** The project open in this window, which stays on the rail even if it is archived. */
  readonly currentId: () => string | null;
}

/** One account's rail on this device. All windows share it through local storage; the last write wins. */
export function createRailStore({accountId, currentId}: RailStoreOptions): RailStore {
  const store = createStore<ProjectRailState | null>(null);

  const readStoredRail = () => {
    const record = readPreferences(accountId, RAIL_PREFERENCE_AREA, DEVICE_SCOPE);
    return "items" in record ? parseProjectRail(record) : undefined;
  };
  const write = (state: ProjectRailState) =>
    patchPreferences(accountId, RAIL_PREFERENCE_AREA, DEVICE_SCOPE, state);
  const markSeeded = () => patchPreferences(accountId, RAIL_PREFERENCE_AREA, SEEDED_SCOPE, {seeded: true});
  const held = () => store.get() ?? EMPTY_RAIL;
  const unarchived = (state: ProjectRailState) =>
    withoutArchivedProjects(state, readArchivedProjects(accountId), currentId());

  const publish = (state: ProjectRailState) => {
    const next = unarchived(state);
    store.update(previous => (previous && sameRail(previous, next) ? previous : next));
  };

  const update: RailStore["update"] = operation => {
    const read = readStoredRail() ?? held();
    const next = operation(unarchived(read));
    if (!sameRail(next, read) || !sameRail(next, held())) write(next);
    publish(next);
  };

  const onStorage = ({key}: StorageEvent) => {
    if (key !== null && key !== preferencesKey(accountId, RAIL_PREFERENCE_AREA, DEVICE_SCOPE)) return;
    const stored = readStoredRail();
    if (stored) publish(stored);
  };

  return {
    get: store.get,
    subscribe: store.subscribe,
    update,

    start(recent) {
      const stored = readStoredRail();
      if (stored || recent.length > 0) markSeeded();
      publish(stored ?? seedRail(EMPTY_RAIL, recent, Date.now()));
      if (!sameRail(held(), stored ?? EMPTY_RAIL)) write(held());
      window.addEventListener("storage", onStorage);
      const unsubscribe = subscribeArchivedProjects(accountId, () => publish(held()));
      return () => {
        window.removeEventListener("storage", onStorage);
        unsubscribe();
      };
    },

    seed(projects) {
      const isSeeded = readPreferences(accountId, RAIL_PREFERENCE_AREA, SEEDED_SCOPE).seeded === true;
      if (isSeeded || projects.length === 0) return;
      markSeeded();
      update(state => seedRail(state, projects, Date.now()));
    },
  };
}
