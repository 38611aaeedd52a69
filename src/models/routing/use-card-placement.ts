import {type RefObject, useLayoutEffect} from "react";
import {trackLayout} from "#src/kit/pickers/track-layout.ts";
import {placeCard} from "#src/lib/models/decisions/card-placement.ts";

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
    // Observes the content, because `place` resizes the card itself.
    const dispose = trackLayout(element.children, place);
    element.focus({preventScroll: true});
    return dispose;
  }, [card, anchor]);
}
