import {clamp} from "#src/lib/clamp.ts";

interface CardGeometry {
  readonly anchor: {readonly left: number; readonly top: number; readonly bottom: number};
  /** The part of the window in which the anchor can be seen. */
  readonly band: {readonly top: number; readonly bottom: number};
  readonly card: {readonly width: number; readonly contentHeight: number};
  readonly page: {readonly width: number; readonly height: number};
}

interface CardPlacement {
  readonly left: number;
  readonly top: number;
  readonly maxHeight: number;
}

const SIDE_MARGIN = 16;
const GAP = 6;
const BAND_MARGIN = 14;
const BORDERS = 2;
const MIN_ROOM = 160;
const MAX_HEIGHT = 520;

/** Places a decision card under its chip, or above it when that side has more room. */
export function placeCard({anchor, band, card, page}: CardGeometry): CardPlacement {
  const overflow = anchor.left + card.width - (page.width - SIDE_MARGIN);
  const shift = Math.max(0, Math.min(overflow, anchor.left - SIDE_MARGIN));
  // When the chip scrolls out of view, the card stops at the edge instead of covering the header or the composer.
  const anchorTop = Math.min(anchor.top, band.bottom);
  const anchorBottom = Math.max(anchor.bottom, band.top);
  const below = band.bottom - anchorBottom - BAND_MARGIN;
  const above = anchorTop - band.top - BAND_MARGIN;
  const limit = Math.min(MAX_HEIGHT, 0.7 * page.height);
  const needed = Math.min(card.contentHeight + BORDERS, limit);
  const isUp = needed > below && above > below;
  const maxHeight = clamp(Math.floor(isUp ? above : below), MIN_ROOM, limit);
  const top = isUp ? anchorTop - GAP - Math.min(needed, maxHeight) : anchorBottom + GAP;
  return {left: anchor.left - shift, top, maxHeight};
}
