import {type RefObject, useLayoutEffect} from "react";
import {placeCard} from "#src/lib/models/routing/card-placement.ts";

/** The vertical range of the window that the element's scrolling ancestors leave visible. */
function visibleBand(element: Element): {top: number; bottom: number} {
  const band = {top: 0, bottom: innerHeight};
  for (
    let parent = element.parentElement;
    parent && parent !== document.body;
    parent = parent.parentElement
  ) {
    if (getComputedStyle(parent).overflowY === "visible") continue;
    const {top, bottom} = parent.getBoundingClientRect();
    band.top = Math.max(band.top, top);
    band.bottom = Math.min(band.bottom, bottom);
  }
  return band;
}

/**
 * Shows the card in the top layer, where transcript rows cannot clip it while it keeps its place in the tab order,
 * and keeps it beside its anchor. The position is passed as custom properties, which the narrow layout ignores.
 */
export function useCardPlacement(
  card: RefObject<HTMLElement | null>,
  anchor: RefObject<HTMLElement | null>,
): void {
  useLayoutEffect(() => {
    const element = card.current;
    const chip = anchor.current;
    if (!element || !chip) return;

    const place = () => {
      const {left, top, maxHeight} = placeCard({
        anchor: chip.getBoundingClientRect(),
        band: visibleBand(chip),
        card: {width: element.offsetWidth, contentHeight: element.scrollHeight},
        page: {width: document.documentElement.clientWidth, height: innerHeight},
      });
      element.style.setProperty("--card-left", `${left}px`);
      element.style.setProperty("--card-top", `${top}px`);
      element.style.setProperty("--card-max-height", `${maxHeight}px`);
    };

    element.showPopover();
    place();
    element.focus({preventScroll: true});
    // Observes the content, because `place` resizes the card itself.
    const sizes = new ResizeObserver(place);
    for (const content of element.children) sizes.observe(content);
    const stop = new AbortController();
    for (const type of ["resize", "scroll"])
      window.addEventListener(type, place, {capture: true, passive: true, signal: stop.signal});
    return () => {
      sizes.disconnect();
      stop.abort();
    };
  }, [card, anchor]);
}
