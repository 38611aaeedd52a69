import {prefersReducedMotion} from "#src/lib/motion.ts";

const ENTER_FADE_WINDOW_MS = 250;

/*
 * Ref callbacks that give a newly mounted element an entry animation (`data-enter`). Pass them directly, as in
 * `ref={growIn}`: an inline wrapper would run on every render.
 */

let placeholderRemovedAt = Number.NEGATIVE_INFINITY;

function markEntering(element: HTMLElement | null, kind: "grow" | "fade"): void {
  const pane = element?.closest("[data-motion-ready]");
  // Deferred history mounts off-screen, and measuring it would force its layout.
  if (!element || !pane || element.closest("[data-deferred]") || prefersReducedMotion()) return;
  if (kind === "grow" && element.closest(".response-footer")) return;
  if (element.getClientRects().length === 0) return;
  const scroller = pane.querySelector(".transcript-scroller") ?? pane;
  if (element.getBoundingClientRect().bottom > scroller.getBoundingClientRect().top)
    element.dataset.enter = kind;
}

export const growIn = (element: HTMLElement | null): void => markEntering(element, "grow");
export const fadeIn = (element: HTMLElement | null): void => markEntering(element, "fade");

/** An element that replaces a placeholder already has its space, so it fades instead of growing. */
export function growOrFadeIn(element: HTMLElement | null): void {
  markEntering(element, performance.now() - placeholderRemovedAt < ENTER_FADE_WINDOW_MS ? "fade" : "grow");
}

export function placeholderEnterRef(element: HTMLElement | null): void {
  if (element) growIn(element);
  else placeholderRemovedAt = performance.now();
}
