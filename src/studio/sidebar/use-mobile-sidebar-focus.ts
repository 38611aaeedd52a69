import {type RefObject, useLayoutEffect} from "react";
import {isModalOpen} from "#src/kit/dialogs/modal.tsx";
import {trapTab} from "#src/kit/trap-tab.ts";
import {focusableElements, isCoarsePointer} from "#src/lib/focus.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import type {SidebarPick} from "#src/lib/studio/state/studio-core.ts";
import {BROWSER_PANE_ID, COMPOSER_ID, focusFirstVisible} from "#src/lib/studio/state/studio-focus.ts";
import {useStudio} from "../studio-context.ts";

const PANE = `#${BROWSER_PANE_ID}`;

function focusAfterClose(pick: SidebarPick | undefined, opener: Element | null): void {
  if (isModalOpen() || document.querySelector(".side-panel")) return;
  // Focusing the composer on a touch screen would open the software keyboard.
  if (pick === "session") focusFirstVisible(isCoarsePointer() ? ".mobile-navigation" : `#${COMPOSER_ID}`);
  else if (pick === "workspace") focusFirstVisible(`${PANE} .cm-content`, `${PANE} button:enabled`, PANE);
  else if (opener instanceof HTMLElement && opener.isConnected) opener.focus();
}

/** Traps the focus in the open mobile sidebar, and afterwards moves it to whatever the user picked there. */
export function useMobileSidebarFocus(sidebar: RefObject<HTMLElement | null>, open: boolean): void {
  const {lastSidebarPick} = useStudio();

  useLayoutEffect(() => {
    if (!open || !sidebar.current) return;
    const opener = document.activeElement;
    const controls = focusableElements(sidebar.current);
    (controls.find(control => !control.closest(".project-rail")) ?? controls[0])?.focus();
    return () => void requestAnimationFrame(() => focusAfterClose(lastSidebarPick(), opener));
  }, [open, sidebar, lastSidebarPick]);

  useEventListener(
    document,
    "keydown",
    event => {
      if (sidebar.current && !event.ctrlKey && !event.metaKey) trapTab(event, sidebar.current);
    },
    {enabled: open},
  );
}
