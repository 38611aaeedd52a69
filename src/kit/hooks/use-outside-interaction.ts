import {useEventListener} from "#src/lib/state/use-event-listener.ts";

/** Calls `onOutside` when a pointer press or the focus lands on an element that `isInside` rejects. */
export function useOutsideInteraction(
  isInside: (target: Element) => boolean,
  onOutside: () => void,
  enabled = true,
): void {
  const check = ({target}: Event) => {
    if (target instanceof Element && !isInside(target)) onOutside();
  };
  useEventListener(document, "pointerdown", check, {enabled});
  useEventListener(document, "focusin", check, {enabled});
}
