import type {RailMark} from "#src/lib/workspace/rail/rail-marks.ts";

/** An entry of the project switcher. */
export interface SwitcherProject {
  readonly id: string;
  readonly name: string;
  readonly mark: RailMark | null;
  readonly current: boolean;
  /** Open in another window. */
  readonly elsewhere: boolean;
}

/** Dispatched on `window`; the current screen responds by opening or focusing its project list. */
export const OPEN_SWITCHER_EVENT = "open-project-switcher";

export const openSwitcher = () => window.dispatchEvent(new Event(OPEN_SWITCHER_EVENT));
