import type {PointerEvent} from "react";
import type {PresencePane} from "#src/lib/people/presence/presence-fields.ts";
import {pointWithin} from "#src/lib/studio/state/presence-publisher.ts";
import {useStudio} from "../studio-context.ts";

/** Handlers for a pane's element that share the pointer with the other members. Null shares nothing. */
export function usePointerReports(pane: PresencePane | null) {
  const {reportPointer, clearPointer} = useStudio();
  return {
    onPointerMove({currentTarget, target, clientX, clientY}: PointerEvent<HTMLElement>): void {
      // React also bubbles the events of dialogs and pickers that the pane renders through a portal.
      const isInside = target instanceof Node && currentTarget.contains(target);
      if (pane && isInside) reportPointer(pane, () => pointWithin(currentTarget, clientX, clientY));
    },
    onPointerLeave: clearPointer,
  };
}
