import {type RefObject, useEffect} from "react";
import {isOnControl, takesText} from "#src/lib/focus.ts";
import {useStudio} from "../studio-context.ts";

/** Whatever begins something in a pane: typing, dictating, pasting, dragging files in, pressing a control. */
const INPUT_EVENTS = ["keydown", "beforeinput", "paste", "dragenter", "click"] as const;

/** They copy or expand a part of the transcript. */
const READING_CONTROLS =
  ".message-copy, .disclosure-row, .response-sections-toggle, .trace-button, .trace-fold";

/** Whether the event only reads: copies, expands, scrolls, or moves the focus. */
function isReading(event: Event): boolean {
  const {type, target} = event;
  if (event instanceof KeyboardEvent)
    return !takesText(target) || /^(Alt|Control|Escape|Meta|Shift|Tab)/.test(event.key);
  if (type !== "click") return false;
  return !isOnControl(target) || (target instanceof Element && target.closest(READING_CONTROLS) !== null);
}

/** Keeps the session and the file on screen from the moment when the user begins something in the panes. */
export function useKeptScreen(panes: RefObject<HTMLElement | null>): void {
  const {keepScreen} = useStudio();
  useEffect(() => {
    const element = panes.current;
    const onInput = (event: Event) => {
      if (!isReading(event)) keepScreen();
    };
    // Capturing, so that the event then reaches what is on screen afterwards.
    for (const type of INPUT_EVENTS) element?.addEventListener(type, onInput, true);
    return () => {
      for (const type of INPUT_EVENTS) element?.removeEventListener(type, onInput, true);
    };
  }, [panes, keepScreen]);
}
