import {REACTION_MS} from "#src/lib/focus.ts";

/**
 * Lets presses pass through an element that has just appeared, moved or changed its meaning, to what is behind it.
 * Use it as the `ref` of a control that appears by itself.
 */
export function shieldFromPresses(element: Element | null): void {
  // An animation ends by itself. Settings for reduced motion only disable those of style sheets.
  element?.animate({pointerEvents: ["none", "none"]}, REACTION_MS);
}

/** Shields a list whenever an item is added, removed or moved, as the others move too. Use it as the list's `ref`. */
export function shieldOnChange(list: Element | null): (() => void) | undefined {
  if (!list) return;
  const changes = new MutationObserver(() => shieldFromPresses(list));
  changes.observe(list, {childList: true});
  return () => changes.disconnect();
}
