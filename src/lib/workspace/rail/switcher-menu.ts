import type {RailMark} from "#src/lib/workspace/rail/rail-marks.ts";

/** An entry of the project switcher. */
export interface SwitcherProject {
  readonly id: string;
  readonly name: string;
  readonly mark: RailMark | null;
  readonly current: boolean;
  readonly archived: boolean;
  /** Open in another window. */
  readonly elsewhere: boolean;
}

export interface ProjectSwitcher {
  readonly projects: readonly SwitcherProject[];
  readonly onOpen: (projectId: string) => void;
  /** Reloads the account's projects. */
  readonly onRefresh: () => void;
  /** Only in the desktop app. */
  readonly onOpenInWindow?: (projectId: string) => void;
}

/** Dispatched on `window`; the current screen responds by opening or focusing its project list. */
export const OPEN_SWITCHER_EVENT = "open-project-switcher";

export const openSwitcher = () => window.dispatchEvent(new Event(OPEN_SWITCHER_EVENT));
