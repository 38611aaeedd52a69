import {expect, test} from "vitest";
import {type Placement, type PlacementRequest, placePicker} from "./placement.ts";

const WINDOW = {left: 0, top: 0, width: 1000, height: 600};
const control = (left: number, top: number) => ({left, top, width: 100, height: 40});

function place(request: Partial<PlacementRequest>): Placement {
  return placePicker({
    anchor: control(400, 500),
    area: WINDOW,
    width: 300,
    naturalHeight: 200,
    maxHeight: 560,
    ...request,
  });
}

test.each<[string, Partial<PlacementRequest>, Partial<Placement>]>([
  ["above, right edges aligned", {}, {left: 200, top: 292, width: 300}],
  ["below when only that side has enough space", {anchor: control(400, 20)}, {top: 68}],
  ["below first where that is preferred", {anchor: control(400, 300), prefer: "below"}, {top: 348}],
  [
    "on the larger side when neither has enough space",
    {naturalHeight: 500, anchor: control(400, 200)},
    {top: 248, maxHeight: 340},
  ],
  [
    "above when both sides are equally short",
    {naturalHeight: 500, anchor: control(400, 280)},
    {top: 12, maxHeight: 260},
  ],
  ["12 px inside the left edge", {anchor: control(-60, 500)}, {left: 12}],
  ["12 px inside the right edge", {anchor: control(960, 500)}, {left: 688}],
  ["inside the viewport when the anchor is below it", {anchor: control(400, 700)}, {top: 388}],
  [
    "at least 80 px high, over its anchor if necessary",
    {area: {...WINDOW, height: 120}, anchor: control(400, 40)},
    {top: 12, maxHeight: 80},
  ],
  ["as narrow as a narrow window", {area: {...WINDOW, width: 280}}, {left: 12, width: 256}],
  [
    "inside a zoomed viewport",
    {area: {left: 300, top: 250, width: 500, height: 300}, anchor: control(310, 260)},
    {left: 312, top: 308, maxHeight: 230},
  ],
])("places a picker %s", (_, request, expected) => {
  expect(place(request)).toMatchObject(expected);
});
