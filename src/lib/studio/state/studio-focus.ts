import {focusableElements, isCoarsePointer, isElementVisible} from "#src/lib/focus.ts";

export const COMPOSER_ID = "composer";
export const BROWSER_PANE_ID = "shared-project";

/** Focuses the first rendered element that matches one of the selectors, in their order. */
export function focusFirstVisible(...selectors: readonly string[]): boolean {
  const target = selectors
    .flatMap(selector => [...document.querySelectorAll<HTMLElement>(selector)])
    .find(isElementVisible);
  target?.focus();
  return target !== undefined;
}

/** Focuses the first match on the next frame, when the state change that reveals it has rendered. */
export function focusNextFrame(...selectors: readonly string[]): void {
  requestAnimationFrame(() => focusFirstVisible(...selectors));
}

/** Focuses the composer on the next frame. */
export const focusComposer = (): void => focusNextFrame(`#${COMPOSER_ID}`);

/** Focuses the composer if the focus was lost, as when a card above it unmounts or it was briefly disabled. */
export function recoverComposerFocus(): void {
  requestAnimationFrame(() => {
    if (document.activeElement === document.body && !isCoarsePointer()) focusFirstVisible(`#${COMPOSER_ID}`);
  });
}

/**
 * Focuses the composer's surroundings, which take no text. Use it when the focused control vanishes through no action
 * of the user's: the rest of what they type, or the Enter meant for that control, must not reach another field.
 */
export function focusComposerArea(): void {
  const area = document.querySelector<HTMLElement>(".composer-area");
  if (!area) return;
  // Only while it has the focus, so that a click on it does not focus it.
  area.tabIndex = -1;
  area.addEventListener("blur", () => area.removeAttribute("tabindex"), {once: true});
  area.focus({preventScroll: true});
}

/** On the next frame, focuses the composer or, where the browser pane covers it, that pane's first control. */
export function focusVisiblePane(): void {
  requestAnimationFrame(() => {
    if (focusFirstVisible(`#${COMPOSER_ID}`)) return;
    const pane = document.getElementById(BROWSER_PANE_ID);
    if (pane) focusableElements(pane)[0]?.focus();
  });
}
