import {type RefObject, useEffect} from "react";
import {takesText} from "#src/lib/focus.ts";
import {useStudio} from "../studio-context.ts";

/** Whatever begins something in a pane: typing, dictating, pasting, dragging files in, pressing a control. */
const INPUT_EVENTS = ["keydown", "beforeinput", "paste", "dragenter", "click"] as const;

/** Keys that leave a text field as it is, and those that only scroll or press something else. */
const isOtherKey = (event: Event): boolean =>
  event instanceof KeyboardEvent &&
  (!takesText(event.target) || /^(Alt|Control|Escape|Meta|Shift|Tab)/.test(event.key));

/** Keeps the session and the file on screen from the moment when the user begins something in the panes. */
export function useKeptScreen(panes: RefObject<HTMLElement | null>): void {
  const {keepScreen} = useStudio();
  useEffect(() => {
    const element = panes.current;
    const onInput = (event: Event) => {
      if (!isOtherKey(event)) keepScreen();
    };
    // Capturing, so that the event then reaches what is on screen afterwards.
    for (const type of INPUT_EVENTS) element?.addEventListener(type, onInput, true);
    return () => {
      for (const type of INPUT_EVENTS) element?.removeEventListener(type, onInput, true);
    };
  }, [panes, keepScreen]);
}
