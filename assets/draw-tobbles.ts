import {mkdir, writeFile} from "node:fs/promises";
import {join} from "node:path";
import sharp from "sharp";
import {fallbackPicture} from "./drawing/tobble/mark.ts";
import {characterOf, TOBBLE_COUNT, tobblePicture} from "./drawing/tobble/tobble.ts";

/**
 * Renders every tobble and the fallback image into a folder: `node assets/draw-tobbles.ts <folder>`. Each image is one
 * libuv thread pool job, so the pool size sets the concurrency.
 */
const [folder] = process.argv.slice(2);
if (!folder) throw new Error("Name the folder to draw into.");
const threads = Number(process.env.UV_THREADPOOL_SIZE ?? 4);
sharp.concurrency(1);
sharp.cache(false);

await mkdir(join(folder, "tobbles"), {recursive: true});
await writeFile(join(folder, "tobble-fallback.svg"), fallbackPicture());
let next = 1;
const renderQueued = async () => {
  while (next <= TOBBLE_COUNT) {
    const number = next++;
    const picture = await sharp(Buffer.from(tobblePicture(characterOf(number))))
      .webp({quality: 80, effort: 2})
      .toBuffer();
    await writeFile(join(folder, "tobbles", `${number}.webp`), picture);
  }
};
await Promise.all(Array.from({length: threads * 2}, renderQueued));
