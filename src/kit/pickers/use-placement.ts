import {type RefObject, useLayoutEffect} from "react";
import {type Box, type PlacementRequest, placePicker} from "./placement.ts";
import {trackLayout} from "./track-layout.ts";

export interface PlacementOptions extends Pick<PlacementRequest, "width" | "maxHeight" | "prefer"> {
  readonly open: boolean;
  readonly panel: RefObject<HTMLElement | null>;
  readonly anchor: RefObject<HTMLElement | null>;
}

/** The visual viewport: smaller than the window under pinch zoom or a software keyboard. */
function visibleArea(): Box {
  const viewport = window.visualViewport;
  return viewport
    ? {left: viewport.offsetLeft, top: viewport.offsetTop, width: viewport.width, height: viewport.height}
    : {left: 0, top: 0, width: innerWidth, height: innerHeight};
}

/** Keeps an open panel beside its anchor. Writes styles directly, so scrolling causes no re-render. */
export function usePlacement({open, panel, anchor, width, maxHeight, prefer}: PlacementOptions): void {
  useLayoutEffect(() => {
    const element = panel.current;
    const control = anchor.current;
    if (!open || !element || !control) return;

    const place = () => {
      const borders = element.offsetHeight - element.clientHeight;
      const placement = placePicker({
        anchor: control.getBoundingClientRect(),
        area: visibleArea(),
        naturalHeight: element.scrollHeight + borders,
        width,
        maxHeight,
        prefer,
      });
      element.style.left = `${placement.left}px`;
      element.style.top = `${placement.top}px`;
      element.style.width = `${placement.width}px`;
      element.style.maxHeight = `${placement.maxHeight}px`;
    };

    return trackLayout([element, control], place);
  }, [open, panel, anchor, width, maxHeight, prefer]);
}
