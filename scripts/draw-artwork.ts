import {spawn} from "node:child_process";
import {readdir, readFile, rm, writeFile} from "node:fs/promises";
import {availableParallelism} from "node:os";
import {join} from "node:path";
import {sha256Hex} from "../shared/bytes/digests.ts";

const root = join(import.meta.dirname, "..");
const cache = join(root, ".cache/artwork");
const stamp = join(cache, "drawn-from");
const drawer = join(root, "assets/draw-tobbles.ts");

/** Everything in here is served beside the interface under the same name: "avatars/tobbles/1.webp" and so on. */
export const ARTWORK_FOLDER = join(cache, "public");

/** Changes with every source that the tobbles are drawn from. */
async function drawingDigest(): Promise<string> {
  const folders = ["assets/drawing", "assets/drawing/tobble"];
  const sources = await Promise.all(
    folders.map(async folder =>
      (await readdir(join(root, folder)))
        .filter(name => name.endsWith(".ts"))
        .map(name => join(root, folder, name)),
    ),
  );
  const files = [drawer, join(root, "src/lib/people/emblems/emblem-random.ts"), ...sources.flat().sort()];
  return sha256Hex((await Promise.all(files.map(file => readFile(file, "utf8")))).join("\0"));
}

/** Draws the artwork that is not committed, unless what was drawn before is still the same. */
export async function drawArtwork(): Promise<void> {
  const digest = await drawingDigest();
  if ((await readFile(stamp, "utf8").catch(() => "")) === digest) return;
  console.log("Drawing 10,000 tobbles…");
  const started = performance.now();
  await rm(cache, {recursive: true, force: true});
  await new Promise<void>((resolve, reject) => {
    const child = spawn(process.execPath, [drawer, join(ARTWORK_FOLDER, "avatars")], {
      stdio: ["ignore", "inherit", "inherit"],
      // A pool's size is fixed when its process starts, which is why the drawing has one of its own.
      env: {...process.env, UV_THREADPOOL_SIZE: String(availableParallelism())},
    });
    child.on("error", reject);
    child.on("exit", code => (code === 0 ? resolve() : reject(new Error("The tobbles could not be drawn."))));
  });
  // Written last: a drawing that was broken off starts again.
  await writeFile(stamp, digest);
  console.log(`Drawn in ${((performance.now() - started) / 1000).toFixed(1)} s.`);
}

if (import.meta.main) await drawArtwork();
