export interface Box {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

export interface PlacementRequest {
  readonly anchor: Box;
  /** The part of the page that the user sees. */
  readonly area: Box;
  readonly width: number;
  /** As high as the content would like to be. */
  readonly naturalHeight: number;
  readonly maxHeight: number;
  /** The side taken whenever it has the room. */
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
const LEAST_HEIGHT = 80;

/** Where a floating panel stands beside its anchor: right edges aligned, always inside what the user sees. */
export function placePicker(request: PlacementRequest): Placement {
  const {anchor, area, naturalHeight, prefer = "above"} = request;
  const anchorBottom = anchor.top + anchor.height;
  const areaRight = area.left + area.width;
  const areaBottom = area.top + area.height;

  const room = {
    above: Math.max(0, anchor.top - area.top - MARGIN - GAP),
    below: Math.max(0, areaBottom - anchorBottom - MARGIN - GAP),
  };
  const other = prefer === "above" ? "below" : "above";
  const wanted = Math.min(naturalHeight, request.maxHeight);
  const fits = room[prefer] >= wanted;
  const side = fits || (room[other] < wanted && room[prefer] >= room[other]) ? prefer : other;

  const maxHeight = Math.max(
    1,
    Math.min(request.maxHeight, area.height - 2 * MARGIN, Math.max(LEAST_HEIGHT, room[side])),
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
