import sharp from "sharp";
import {picture} from "../pen.ts";

// In a 56 px emblem a swimmer's box is 7 px wide and an item's 11 px, so a drawing must use all of it.

type Size = readonly [width: number, height: number];

const MARGIN = 1.5;
/** Caps the enlargement, so that a "mini" plant stays smaller than the regular one. */
const MAX_ITEM_SCALE = 1.5;
/** How far a drawing may be stretched along one axis relative to the other. */
const MAX_STRETCH = 1.2;
const ITEM_FOOT_Y = 127;

/** The bounding box of everything but faint shadows. */
async function measure(drawing: string, [width, height]: Size) {
  const alpha = await sharp(Buffer.from(picture(width, height, drawing)))
    .ensureAlpha()
    .extractChannel(3)
    .raw()
    .toBuffer();
  const box = {left: width, top: height, right: 0, bottom: 0};
  for (const [index, value] of alpha.entries()) {
    if (value <= 30) continue;
    const [x, y] = [index % width, Math.floor(index / width)];
    box.left = Math.min(box.left, x);
    box.top = Math.min(box.top, y);
    box.right = Math.max(box.right, x + 1);
    box.bottom = Math.max(box.bottom, y + 1);
  }
  return box;
}

/** Scales the drawing about its point `from`, and moves that point to `to`. */
function transformed(drawing: string, from: Size, to: Size, [scaleX, scaleY]: Size): string {
  const limit = MAX_STRETCH * Math.min(scaleX, scaleY);
  const scale = [scaleX, scaleY].map(factor => Math.min(factor, limit).toFixed(3));
  return `<g transform="translate(${to}) scale(${scale}) translate(${-from[0]} ${-from[1]})">${drawing}</g>`;
}

/** Centres a swimmer and enlarges it to fill its box. */
export async function fillSwimmerBox(drawing: string, size: Size): Promise<string> {
  const [width, height] = size;
  const {left, top, right, bottom} = await measure(drawing, size);
  return transformed(
    drawing,
    [(left + right) / 2, (top + bottom) / 2],
    [width / 2, height / 2],
    [(width - 2 * MARGIN) / (right - left), (height - 2 * MARGIN) / (bottom - top)],
  );
}

/** Enlarges a decor item to fill its box, keeping its foot on the ground. */
export async function fillItemBox(drawing: string, size: Size): Promise<string> {
  const [width] = size;
  const {left, top, right} = await measure(drawing, size);
  return transformed(
    drawing,
    [(left + right) / 2, ITEM_FOOT_Y],
    [width / 2, ITEM_FOOT_Y],
    [
      Math.min(MAX_ITEM_SCALE, (width - 2 * MARGIN) / (right - left)),
      Math.min(MAX_ITEM_SCALE, (ITEM_FOOT_Y - MARGIN) / (ITEM_FOOT_Y - top)),
    ],
  );
}
