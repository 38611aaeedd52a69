import {REACTION_MS} from "#src/lib/focus.ts";

/** Longer than most double clicks take, and shorter than it takes to pick the next item of a list. */
const DOUBLE_CLICK_MS = 300;

/**
 * Lets presses pass through an element that has just appeared, moved or changed its meaning, to what is behind it.
 * Use it as the `ref` of a control that appears by itself.
 */
export function shieldFromPresses(element: Element | null, duration = REACTION_MS): void {
  // An animation ends by itself. Settings for reduced motion only disable those of style sheets.
  element?.animate({pointerEvents: ["none", "none"]}, duration);
}

/**
 * Shields a list whenever an item is added, removed or moved, as the others move too. Use it as the list's `ref`.
 * Those who remove one item after another expect each change, so it is shielded from double clicks only.
 */
export function shieldOnChange(list: Element | null): (() => void) | undefined {
  if (!list) return;
  let isClicked = false;
  const onClick = () => {
    isClicked = true;
    setTimeout(() => {
      isClicked = false;
    });
  };
  const changes = new MutationObserver(() =>
    shieldFromPresses(list, isClicked ? DOUBLE_CLICK_MS : REACTION_MS),
  );
  changes.observe(list, {childList: true});
  list.addEventListener("click", onClick, {capture: true});
  return () => {
    changes.disconnect();
    list.removeEventListener("click", onClick, {capture: true});
  };
}
