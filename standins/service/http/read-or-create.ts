import {randomUUID} from "node:crypto";
import {link, mkdir, readFile, rm, writeFile} from "node:fs/promises";
import {dirname} from "node:path";

/**
 * Reads a private file, creating it if it is missing. Services that share a folder may race to create it: the
 * first hard link wins and the others read its contents.
 */
export async function readOrCreateFile(path: string, create: () => Promise<string>): Promise<string> {
  const existing = await readIfExists(path);
  if (existing !== undefined) return existing;
  await mkdir(dirname(path), {recursive: true, mode: 0o700});
  const temporary = `${path}.${randomUUID()}.tmp`;
  try {
    await writeFile(temporary, await create(), {flag: "wx", mode: 0o600});
    await link(temporary, path).catch(error => {
      if (error.code !== "EEXIST") throw error;
    });
  } finally {
    await rm(temporary, {force: true});
  }
  return await readFile(path, "utf8");
}

async function readIfExists(path: string): Promise<string | undefined> {
  try {
    return await readFile(path, "utf8");
  } catch (error) {
    if (error instanceof Error && "code" in error && error.code === "ENOENT") return undefined;
    throw error;
  }
}
