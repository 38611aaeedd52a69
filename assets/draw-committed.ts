/*
 * Empties the cubes folder, renders each sprite from SVG to WebP into it, then writes the mark
 * beside it as SVG.
 */
import {mkdir, rm, writeFile} from "node:fs/promises";
import {join} from "node:path";
import sharp from "sharp";
import {SPRITES} from "./drawing/cubes/all.ts";
import {markPicture} from "./drawing/tobble/mark.ts";

/**
 * Regenerates the committed artwork: the emblem sprites and the logo. Run it manually after changing a drawing: `node
 * assets/draw-committed.ts`.
 */
const cubes = join(import.meta.dirname, "cubes");
// Deleting first also drops pictures whose id has left SPRITES; force accepts a missing folder.
await rm(cubes, {recursive: true, force: true});
await mkdir(cubes);

let bytes = 0;
for (const {id, drawing, units, pixels} of SPRITES) {
  // The viewBox keeps the drawing's units while width and height set the raster size, such as 80
  // by 150 units on 160 by 300 pixels.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${units.join(" ")}" width="${pixels[0]}" height="${pixels[1]}">${drawing}</svg>`;
  const picture = await sharp(Buffer.from(svg)).webp({quality: 88, alphaQuality: 90, effort: 6}).toBuffer();
  await writeFile(join(cubes, `${id}.webp`), picture);
  bytes += picture.length;
}
await writeFile(join(import.meta.dirname, "tobble-mark.svg"), markPicture());
console.log(`Drew ${SPRITES.length} pictures for emblems (${Math.round(bytes / 1024)} KB) and the mark.`);
