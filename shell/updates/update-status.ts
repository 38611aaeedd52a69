import type {InterfaceUpdateState, NativeUpdateState} from "#shared/bridge/updates.ts";
import type {Broadcast} from "../bridge/channels.ts";
import type {AppWindows} from "../windows/app-windows.ts";

/** State of the update items in the application menu. */
export interface UpdateMenuState {
  readonly checkLabel: string;
  readonly checkEnabled: boolean;
  readonly installVisible: boolean;
  readonly applyVisible: boolean;
}

/** Derives the menu state and the dock or taskbar progress from the updater states. */
export function presentUpdates(
  native: NativeUpdateState | null,
  interfaceState: InterfaceUpdateState | null,
): {readonly menu: UpdateMenuState; readonly progress: number | null} {
  const states = [native, interfaceState];
  const downloading = states.find(state => state?.status === "downloading") ?? null;
  const checking = states.some(state => state?.status === "checking");
  const ready = native?.status === "ready";
  const what = downloading === native ? "update" : "interface update";
  return {
    menu: {
      checkLabel: checking
        ? "Checking for updates…"
        : downloading
          ? `Downloading ${what}… ${Math.round(downloading.percent ?? 0)}%`
          : "Check for updates…",
      checkEnabled: !checking && !downloading,
      installVisible: ready,
      // A native update includes a newer interface.
      applyVisible: !ready && interfaceState?.status === "staged",
    },
    progress: downloading && (downloading.percent ?? 0) / 100,
  };
}

export type UpdateStatus = ReturnType<typeof createUpdateStatus>;

export interface UpdateStatusOptions {
  readonly windows: Pick<AppWindows, "lead">;
  readonly broadcast: Broadcast;
  readonly showMenu: (state: UpdateMenuState) => void;
}

/** Forwards updater state to the renderers, the menu and the dock or taskbar icon. */
export function createUpdateStatus({windows, broadcast, showMenu}: UpdateStatusOptions) {
  let native: NativeUpdateState | null = null;
  let interfaceState: InterfaceUpdateState | null = null;

  function refreshUpdateMenu(): void {
    const {menu, progress} = presentUpdates(native, interfaceState);
    windows.lead()?.window.setProgressBar(progress ?? -1);
    showMenu(menu);
  }

  return {
    refreshUpdateMenu,

    publishUpdateState(state: NativeUpdateState): void {
      native = state;
      broadcast("kivo:updates:state", state);
      refreshUpdateMenu();
    },

    publishRendererState(state: InterfaceUpdateState): void {
      interfaceState = state;
      broadcast("kivo:renderer:state", state);
      refreshUpdateMenu();
    },
  };
}
