import {type PointerEvent, useState} from "react";
import type {Thread} from "#shared/service/records.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {shallowEqual} from "#src/lib/state/use-store.ts";
import {useStudio} from "../studio-context.ts";

/**
 * Keeps the sessions in their places while the mouse is over their list, or a click would open the one that a new
 * message has just moved there. Sessions that arrive meanwhile are at the end.
 */
export function useSteadyOrder(threads: readonly Thread[]) {
  const {state} = useStudio();
  const [isPointed, setPointed] = useState(false);
  const [shown, setShown] = useState(threads);

  const places = new Map(shown.map(({id}, index) => [id, index]));
  const placeOf = ({id}: Thread) => places.get(id) ?? places.size;
  const ordered = isPointed ? threads.toSorted((a, b) => placeOf(a) - placeOf(b)) : threads;
  if (!shallowEqual(ordered, shown)) setShown(ordered);

  // The pointer may rest on the list for hours while the user types.
  useEventListener(window, "keydown", () => setPointed(false));

  return {
    threads: shown,
    pointerHandlers: {
      // A finger leaves the list before its tap becomes a click. The user's own new session belongs on top.
      onPointerMove: ({pointerType}: PointerEvent) =>
        setPointed(pointerType !== "touch" && !state.get().creatingSession),
      onPointerLeave: () => setPointed(false),
    },
  };
}
