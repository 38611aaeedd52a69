import {spawn} from "node:child_process";
import {glob, readFile, writeFile} from "node:fs/promises";
import {availableParallelism} from "node:os";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {replaceFolder} from "./replace-folder.ts";

const root = join(import.meta.dirname, "..");
const cache = join(root, ".cache/artwork");

/** Vite's public directory, with generated files such as "avatars/tobbles/1.webp". */
export const ARTWORK_FOLDER = join(cache, "public");

/** A digest of the sources that the tobbles are generated from. */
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

/** Runs in a child process because libuv's thread pool size can only be set at startup. */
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

/** Generates the artwork that is not committed, unless the cached copy is up to date. */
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
