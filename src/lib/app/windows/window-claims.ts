import {PROJECT_ID, type WindowClaim, type WindowsState} from "#shared/bridge/windows.ts";
import {fieldOf, listOf, textOf} from "#shared/service/fields.ts";
import {bridge, type ShellBridge} from "#src/lib/bridge.ts";

export type {WindowClaim, WindowsState};

const NO_OTHER_WINDOWS: WindowsState = {count: 0, claims: []};

export const isProjectId = (value: unknown): value is string =>
  typeof value === "string" && PROJECT_ID.test(value);

/** Validates the IPC payload: removes duplicate claims and counts at least one window per claim. */
export function normalizeWindowsState(value: unknown): WindowsState {
  const claims = new Map<string, WindowClaim>();
  for (const claim of listOf(value, "claims")) {
    const projectId = textOf(claim, "projectId");
    if (!isProjectId(projectId) || claims.has(projectId)) continue;
    claims.set(projectId, {projectId, visible: fieldOf(claim, "visible") !== false});
  }
  const count = fieldOf(value, "count");
  const isCount = typeof count === "number" && Number.isInteger(count) && count >= 0;
  return {count: Math.max(isCount ? count : 0, claims.size), claims: [...claims.values()]};
}

function isSameState(a: WindowsState, b: WindowsState): boolean {
  return (
    a.count === b.count &&
    a.claims.length === b.claims.length &&
    a.claims.every(({projectId, visible}, index) => {
      const other = b.claims[index];
      return other?.projectId === projectId && other.visible === visible;
    })
  );
}

/**
 * Tracks which projects the other windows hold. The main process ensures that a project is open in at most one window.
 * In a browser there are no other windows.
 */
export function createWindowClaimsStore(shell: () => ShellBridge | undefined) {
  const listeners = new Set<() => void>();
  let state = NO_OTHER_WINDOWS;
  let isLoaded = false;
  let isStarted = false;

  const notify = () => {
    for (const listener of [...listeners]) listener();
  };

  const apply = (value: unknown) => {
    const next = normalizeWindowsState(value);
    if (isLoaded && isSameState(state, next)) return;
    isLoaded = true;
    state = next;
    notify();
  };

  /** Calls the bridge; returns undefined when the method is missing or rejects. */
  const ask = async <T>(
    request: (offered: ShellBridge) => Promise<T> | undefined,
  ): Promise<T | undefined> => {
    const offered = shell();
    try {
      return offered && (await request(offered));
    } catch {
      return undefined;
    }
  };

  const start = () => {
    if (isStarted) return;
    isStarted = true;
    const offered = shell();
    if (!offered?.windows) {
      isLoaded = true;
      return;
    }
    let isPushed = false;
    offered.onWindowsChanged?.(pushed => {
      isPushed = true;
      apply(pushed);
    });
    offered.windows().then(
      answer => {
        if (!isPushed) apply(answer);
      },
      () => {
        isLoaded = true;
        notify();
      },
    );
  };

  const heldElsewhere = (projectId: string | null | undefined): WindowClaim | undefined =>
    projectId ? state.claims.find(claim => claim.projectId === projectId) : undefined;

  return {
    start,

    /** The shell can open and claim projects by window. */
    supported(): boolean {
      const offered = shell();
      return Boolean(offered?.openProjectWindow && offered.claimWindowProject);
    },

    get: (): WindowsState => state,

    loaded: (): boolean => isLoaded || !shell()?.windows,

    subscribe(listener: () => void): () => void {
      start();
      listeners.add(listener);
      return () => listeners.delete(listener);
    },

    heldElsewhere,

    /** Another window exists. */
    active: (): boolean => state.count > 0,

    /** Focuses the window that holds the project; false when no other window does. */
    showIfHeld(projectId: string): boolean {
      if (!heldElsewhere(projectId) || !shell()?.openProjectWindow) return false;
      void ask(offered => offered.openProjectWindow?.(projectId));
      return true;
    },

    /** Opens the project in its own window. */
    async open(projectId: string): Promise<"shown" | "opened" | undefined> {
      return isProjectId(projectId) ? ask(offered => offered.openProjectWindow?.(projectId)) : undefined;
    },

    /** Claims a project for this window, or releases the current one with null. False when another window holds it. */
    async claim(projectId: string | null): Promise<boolean> {
      return (await ask(offered => offered.claimWindowProject?.(projectId)))?.ok !== false;
    },

    async focusRecent(): Promise<boolean> {
      return (await ask(offered => offered.focusRecentWindow?.())) ?? false;
    },
  };
}

export type WindowClaimsStore = ReturnType<typeof createWindowClaimsStore>;

export const windowClaims = createWindowClaimsStore(bridge);
