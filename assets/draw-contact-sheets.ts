/*
 * Lays drawings out in grids of equal tiles, one PNG for the sprites and one for a sample of 96
 * tobbles. Each call turns its drawings into tiles that repeat them at several heights, and
 * drawSheet joins the tiles into one SVG for sharp to rasterize.
 */
import {mkdir} from "node:fs/promises";
import {tmpdir} from "node:os";
import {join} from "node:path";
import sharp from "sharp";
import {EMBLEM_BACKGROUNDS} from "#src/lib/people/emblems/emblem-data.ts";
import {SPRITES} from "./drawing/cubes/all.ts";
import {characterOf, TOBBLE_COUNT, tobblePicture} from "./drawing/tobble/tobble.ts";

/**
 * Renders two contact sheets for reviewing the artwork, enlarged and at display size: `node
 * assets/draw-contact-sheets.ts [folder]`.
 */
const folder = process.argv[2] ?? join(tmpdir(), "lumora-artwork");

type Tile = {width: number; height: number; drawing: string};

async function drawSheet(name: string, columns: number, tiles: readonly Tile[]): Promise<void> {
  // The first tile sets the cell size for the whole sheet, so tiles must share one size.
  const {width = 0, height = 0} = tiles[0] ?? {};
  const placed = tiles.map(({drawing}, index) => {
    const {color} = EMBLEM_BACKGROUNDS[index % EMBLEM_BACKGROUNDS.length] ?? {};
    // Fills row by row: with 11 columns of 172 by 150, index 12 lands at 172,150.
    const place = `translate(${(index % columns) * width} ${Math.floor(index / columns) * height})`;
    return `<g transform="${place}"><path d="M0 0h${width}v${height}h${-width}Z" fill="${color}" opacity="0.3"/>${drawing}</g>`;
  });
  const rows = Math.ceil(tiles.length / columns);
  const sheet = `<svg xmlns="http://www.w3.org/2000/svg" width="${columns * width}" height="${rows * height}">${placed.join("")}</svg>`;
  const file = join(folder, `${name}.png`);
  await sharp(Buffer.from(sheet), {unlimited: true}).flatten({background: "#ffffff"}).png().toFile(file);
  console.log(file);
}

/** The same drawing at several heights, side by side. */
function sizes(drawing: string, [width, height]: readonly [number, number], ...heights: number[]): string {
  // The running left edge. An 80 by 150 drawing at heights 122, 45 and 21 starts at about 8, 81
  // and 113.
  let x = 8;
  return heights
    .map(shown => {
      const wide = (shown * width) / height;
      const view = `<svg x="${x}" y="8" width="${wide}" height="${shown}" viewBox="0 0 ${width} ${height}">${drawing}</svg>`;
      x += wide + 8;
      return view;
    })
    .join("");
}

await mkdir(folder, {recursive: true});
await drawSheet(
  "emblems",
  11,
  SPRITES.map(({id, drawing, units}) => ({
    width: 172,
    height: 150,
    drawing: `${sizes(drawing, units, ...(id.startsWith("swim-") ? [96, 24, 16] : [122, 45, 21]))}<text x="8" y="144" font-family="sans-serif" font-size="10" fill="#400000">${id}</text>`,
  })),
);
await drawSheet(
  "tobbles",
  12,
  Array.from({length: 96}, (_, index) => {
    const number = 1 + Math.floor((index * TOBBLE_COUNT) / 96);
    // Strips the outer svg element, because sizes wraps the drawing in its own.
    const drawing = tobblePicture(characterOf(number)).replace(/^<svg[^>]*>|<\/svg>$/g, "");
    return {width: 160, height: 112, drawing: sizes(drawing, [128, 128], 96, 32)};
  }),
);
