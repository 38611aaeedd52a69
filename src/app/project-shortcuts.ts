import {type RefObject, useState} from "react";
import {isModalOpen} from "../kit/dialogs/modal.tsx";
import {
  projectCycleOrder,
  projectShortcutFromKey,
  railProjectForDigit,
} from "../lib/app/projects/project-shortcuts.ts";
import {createRecentCycle} from "../lib/app/projects/recent-cycle.ts";
import {windowClaims} from "../lib/app/windows/window-claims.ts";
import {bridge, native} from "../lib/bridge.ts";
import {useEventListener} from "../lib/state/use-event-listener.ts";
import type {ProjectRailItem} from "../lib/workspace/rail/rail-state.ts";
import {openSwitcher} from "../lib/workspace/rail/switcher-menu.ts";
import {isRailVisible} from "./rail-inputs.ts";

const isMac = () => bridge()?.platform === "darwin" || /Mac|iPhone|iPad/.test(navigator.platform);

export interface ProjectShortcutsOptions {
  readonly enabled: boolean;
  readonly projects: readonly ProjectRailItem[];
  readonly recentOrder: RefObject<readonly string[]>;
  readonly currentId: string | null;
  readonly onSwitch: (projectId: string) => void;
}

/** Keyboard shortcuts for switching projects. Returns the project highlighted while Ctrl+Tab is held. */
export function useProjectShortcuts(options: ProjectShortcutsOptions): string | null {
  const {enabled, projects, recentOrder, currentId, onSwitch} = options;
  const [cycle] = useState(createRecentCycle);
  const [highlightedId, setHighlighted] = useState<string | null>(null);

  const cancel = () => {
    cycle.cancel();
    setHighlighted(null);
  };

  const stepCycle = (direction: 1 | -1) => {
    const order = projectCycleOrder(projects, recentOrder.current, currentId, windowClaims.heldElsewhere);
    const hasChoice = order.some(id => id !== currentId);
    if (!cycle.active && !hasChoice && windowClaims.active()) return void windowClaims.focusRecent();
    const chosen = cycle.press(direction, order, currentId, isRailVisible());
    setHighlighted(cycle.highlighted);
    if (chosen) onSwitch(chosen);
  };

  const keyDown = (event: KeyboardEvent) => {
    // Every shortcut has a modifier. Searching a long transcript for a dialog on each key would slow down typing.
    const modalOpen = (event.ctrlKey || event.metaKey) && isModalOpen();
    const shortcut = projectShortcutFromKey(event, {desktop: native, mac: isMac(), modalOpen});
    const isCancel = !shortcut && event.key === "Escape" && cycle.active;
    if (!shortcut && !isCancel) return;
    event.preventDefault();
    event.stopPropagation();
    if (!shortcut) cancel();
    else if (shortcut.kind === "cycle") stepCycle(shortcut.direction);
    else if (shortcut.kind === "switcher") openSwitcher();
    else {
      const chosen = railProjectForDigit(projects, shortcut.digit);
      if (chosen) onSwitch(chosen);
    }
  };

  const keyUp = (event: KeyboardEvent) => {
    if (event.key !== "Control") return;
    const chosen = cycle.release();
    setHighlighted(null);
    if (chosen) onSwitch(chosen);
  };

  useEventListener(window, "keydown", keyDown, {enabled, capture: true});
  useEventListener(window, "keyup", keyUp, {enabled, capture: true});
  useEventListener(window, "blur", cancel, {enabled});
  useEventListener(document, "visibilitychange", cancel, {enabled});

  return highlightedId;
}
