import {spawn} from "node:child_process";
import {glob, readFile, writeFile} from "node:fs/promises";
import {availableParallelism} from "node:os";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {replaceFolder} from "./replace-folder.ts";

const root = join(import.meta.dirname, "..");
const cache = join(root, ".cache/artwork");

/** Everything in here is served beside the interface under the same name: "avatars/tobbles/1.webp" and so on. */
export const ARTWORK_FOLDER = join(cache, "public");

/** Changes with every source that the tobbles are drawn from. */
async function drawingDigest(): Promise<string> {
  const sources = [
    "assets/draw-tobbles.ts",
    "assets/drawing/{*,tobble/*}.ts",
    "src/lib/people/emblems/emblem-random.ts",
  ];
  const files = (await Array.fromAsync(glob(sources, {cwd: root}))).sort();
  const texts = await Promise.all(files.map(file => readFile(join(root, file), "utf8")));
  return sha256Hex(texts.join("\0"));
}

/** A pool's size is fixed when its process starts, which is why the drawing has a process of its own. */
function drawTobbles(folder: string): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(process.execPath, [join(root, "assets/draw-tobbles.ts"), folder], {
      stdio: ["ignore", "inherit", "inherit"],
      env: {...process.env, UV_THREADPOOL_SIZE: String(availableParallelism())},
    });
    child.on("error", reject);
    child.on("exit", code => (code === 0 ? resolve() : reject(new Error("The tobbles could not be drawn."))));
  });
}

/** Draws the artwork that is not committed, unless what was drawn before is still the same. */
export async function drawArtwork(): Promise<void> {
  const digest = await drawingDigest();
  if ((await readFile(join(cache, "drawn-from"), "utf8").catch(() => "")) === digest) return;
  console.log("Drawing 10,000 tobbles…");
  const started = performance.now();
  await replaceFolder(cache, async folder => {
    await drawTobbles(join(folder, "public/avatars"));
    await writeFile(join(folder, "drawn-from"), digest);
  });
  console.log(`Drawn in ${((performance.now() - started) / 1000).toFixed(1)} s.`);
}

if (import.meta.main) await drawArtwork();
