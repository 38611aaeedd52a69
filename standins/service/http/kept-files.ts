import {randomUUID} from "node:crypto";
import {link, mkdir, readFile, rm, writeFile} from "node:fs/promises";
import {dirname} from "node:path";

/**
 * The contents of a private file, made once. Several services may start at the same time with one folder: the
 * first to finish decides, and the others take what it wrote.
 */
export async function keepFile(path: string, make: () => Promise<string>): Promise<string> {
  const held = await readIfThere(path);
  if (held !== undefined) return held;
  await mkdir(dirname(path), {recursive: true, mode: 0o700});
  const draft = `${path}.${randomUUID()}.tmp`;
  try {
    await writeFile(draft, await make(), {flag: "wx", mode: 0o600});
    await link(draft, path).catch(error => {
      if (error.code !== "EEXIST") throw error;
    });
  } finally {
    await rm(draft, {force: true});
  }
  return await readFile(path, "utf8");
}

async function readIfThere(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "ENOENT") return undefined;
    throw error;
  }
}
