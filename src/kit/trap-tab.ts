import {focusableElements} from "../lib/focus.ts";

/** Focus trap for a keydown handler: wraps Tab at the container's ends, and brings outside focus back in. */
export function trapTab(event: KeyboardEvent, container: HTMLElement): void {
  if (event.key !== "Tab") return;
  const controls = focusableElements(container);
  const [entry, exit] = event.shiftKey ? [controls.at(-1), controls[0]] : [controls[0], controls.at(-1)];
  const {activeElement} = document;
  const isInside = activeElement !== container && container.contains(activeElement);
  if (isInside && activeElement !== exit) return;
  event.preventDefault();
  entry?.focus();
}
