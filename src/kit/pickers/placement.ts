export interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface PlacementRequest {
  readonly anchor: Box;
  /** The visual viewport. */
  readonly area: Box;
  readonly width: number;
  /** The content's unconstrained height. */
  readonly naturalHeight: number;
  readonly maxHeight: number;
  /** The side to use whenever it has enough space. */
  readonly prefer?: "above" | "below";
}

export interface Placement {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly maxHeight: number;
}

const MARGIN = 12;
const GAP = 8;
const MIN_HEIGHT = 80;

/** Positions a floating panel above or below its anchor, right edges aligned, clamped to the viewport. */
export function placePicker(request: PlacementRequest): Placement {
  const {anchor, area, naturalHeight, prefer = "above"} = request;
  const anchorBottom = anchor.top + anchor.height;
  const areaRight = area.left + area.width;
  const areaBottom = area.top + area.height;

  const space = {
    above: Math.max(0, anchor.top - area.top - MARGIN - GAP),
    below: Math.max(0, areaBottom - anchorBottom - MARGIN - GAP),
  };
  const other = prefer === "above" ? "below" : "above";
  const wanted = Math.min(naturalHeight, request.maxHeight);
  const fits = space[prefer] >= wanted;
  const side = fits || (space[other] < wanted && space[prefer] >= space[other]) ? prefer : other;

  const maxHeight = Math.max(
    1,
    Math.min(request.maxHeight, area.height - 2 * MARGIN, Math.max(MIN_HEIGHT, space[side])),
  );
  const height = Math.min(naturalHeight, maxHeight);
  const width = Math.min(request.width, area.width - 2 * MARGIN);
  const top = side === "above" ? anchor.top - GAP - height : anchorBottom + GAP;
  return {
    left: Math.max(
      area.left + MARGIN,
      Math.min(anchor.left + anchor.width - width, areaRight - width - MARGIN),
    ),
    top: Math.max(area.top + MARGIN, Math.min(top, areaBottom - height - MARGIN)),
    width,
    maxHeight,
  };
}
