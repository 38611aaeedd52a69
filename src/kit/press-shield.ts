import {REACTION_MS} from "#src/lib/focus.ts";

/** Longer than most double clicks take, and shorter than it takes to pick the next item of a list. */
const DOUBLE_CLICK_MS = 300;

/**
 * Lets presses pass through an element that has just appeared, moved or changed its meaning, to what is behind it.
 * Use it as the `ref` of something that appears over other controls, and where a misdirected press would send, decide
 * or delete something. Opening things needs no shield, which would only drop the presses that were meant for them.
 */
export function shieldFromPresses(element: Element | null, duration = REACTION_MS): void {
  // An animation ends by itself. Settings for reduced motion only disable those of style sheets.
  element?.animate({pointerEvents: ["none", "none"]}, duration);
}

/**
 * Call it when a button removes its own list item. The next item takes its place under the pointer, where a double
 * click would remove that one too.
 */
export function shieldFromDoubleClick(button: Element): void {
  shieldFromPresses(button.closest("ul"), DOUBLE_CLICK_MS);
}

/** Shields a list whenever an item is added, removed or moved, as the others move too. Use it as the list's `ref`. */
export function shieldOnChange(list: Element | null): (() => void) | undefined {
  if (!list) return;
  const changes = new MutationObserver(() => shieldFromPresses(list));
  changes.observe(list, {childList: true});
  return () => changes.disconnect();
}
