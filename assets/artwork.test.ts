/*
 * Checks the artwork itself: tobble numbers must give distinct combinations of parts, and drawings
 * rasterized with sharp must keep solid pixels off the outermost rows and columns.
 */
import sharp from "sharp";
import {expect, it} from "vitest";
import {SPRITES} from "./drawing/cubes/all.ts";
import {picture} from "./drawing/pen.ts";
import {characterOf, TOBBLE_COUNT, tobblePicture} from "./drawing/tobble/tobble.ts";

it("generates a distinct image for every tobble", () => {
  const combinations = new Set<string>();
  const numbered = new Map<unknown, number>();
  // Numbers parts by identity in order of first sight, so a combination becomes a string such as
  // "0,1,2", which the Set can compare by value.
  const numberOf = (part: unknown) => {
    const known = numbered.get(part) ?? numbered.size;
    numbered.set(part, known);
    return known;
  };
  for (let number = 1; number <= TOBBLE_COUNT; number++) {
    const {hat, setting, held} = characterOf(number);
    combinations.add([hat, setting, held].map(numberOf).join());
  }
  expect(combinations.size).toBe(TOBBLE_COUNT);
});

async function reachesEdge(svg: string): Promise<boolean> {
  const {data, info} = await sharp(Buffer.from(svg))
    .ensureAlpha()
    .extractChannel(3)
    .raw()
    .toBuffer({resolveWithObject: true});
  const {width, height} = info;
  // The raw channel is one row after another: at width 100, index 199 has remainder 99 and so lies
  // in the right column.
  const isEdge = (index: number) =>
    index < width || index >= width * (height - 1) || index % width === 0 || index % width === width - 1;
  // Faint shadow or anti-aliasing pixels may touch the edge.
  return data.some((alpha, index) => alpha > 80 && isEdge(index));
}

it("does not clip artwork at the image edge", async () => {
  const cut: string[] = [];
  for (const {id, drawing, units} of SPRITES)
    if (/^(still|swing|swim)-/.test(id) && (await reachesEdge(picture(...units, drawing)))) cut.push(id);
  // Draws nothing, so the check sees the tobble without its setting.
  const noBackground = {color: "", draw: () => ""};
  for (let number = 1; number <= 250; number++)
    if (await reachesEdge(tobblePicture({...characterOf(number), setting: noBackground})))
      cut.push(`tobble ${number}`);
  expect(cut).toEqual([]);
});
