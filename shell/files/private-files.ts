import {randomBytes, randomUUID} from "node:crypto";
import {mkdirSync, renameSync, rmSync, writeFileSync} from "node:fs";
import {mkdir, open, rename, rm} from "node:fs/promises";
import {dirname} from "node:path";

export interface NewFileOptions {
  readonly mode?: number;
  /** Sets `mode` exactly, even if the umask would narrow it. */
  readonly ignoreUmask?: boolean;
  /** Calls fsync before closing the file. */
  readonly flush?: boolean;
}

/** Writes a file that must not exist yet. */
export async function writeNewFile(
  path: string,
  data: string | Uint8Array,
  {mode = 0o600, ignoreUmask = false, flush = false}: NewFileOptions = {},
): Promise<void> {
  const file = await open(path, "wx", mode);
  try {
    await file.writeFile(data);
    if (ignoreUmask) await file.chmod(mode);
    if (flush) await file.sync();
  } finally {
    await file.close();
  }
}

/** Makes renames and new entries in a folder durable, where the platform supports it. */
export async function fsyncDirectory(path: string): Promise<void> {
  try {
    const folder = await open(path, "r");
    try {
      await folder.sync();
    } finally {
      await folder.close();
    }
  } catch {
    // Some platforms cannot fsync a folder; the rename is still atomic.
  }
}

export interface PrivateFileOptions extends NewFileOptions {
  /** Overrides the temporary file's path, for callers whose cleanup looks for a specific name. */
  readonly temporaryPath?: string;
  /** Whether to create a missing parent folder, with mode 0700. Default: true. */
  readonly createFolder?: boolean;
}

/** Replaces a file atomically (write, then rename). Removes the temporary file on failure. */
export async function replacePrivateFile(
  path: string,
  data: string | Uint8Array,
  {temporaryPath = temporaryPathFor(path), createFolder = true, ...options}: PrivateFileOptions = {},
): Promise<void> {
  if (createFolder) await mkdir(dirname(path), {recursive: true, mode: 0o700});
  try {
    await writeNewFile(temporaryPath, data, options);
    await rename(temporaryPath, path);
  } catch (error) {
    await rm(temporaryPath, {force: true});
    throw error;
  }
}

/** Synchronous `replacePrivateFile`, for a small file that must be written before the process exits. */
export function replacePrivateFileSync(
  path: string,
  data: string | Uint8Array,
  {
    temporaryPath = temporaryPathFor(path),
    createFolder = true,
  }: Pick<PrivateFileOptions, "temporaryPath" | "createFolder"> = {},
): void {
  if (createFolder) mkdirSync(dirname(path), {recursive: true, mode: 0o700});
  try {
    writeFileSync(temporaryPath, data, {flag: "wx", mode: 0o600});
    renameSync(temporaryPath, path);
  } catch (error) {
    rmSync(temporaryPath, {force: true});
    throw error;
  }
}

/** A temporary name that identifies the process that writes it. */
export function processTemporaryPath(path: string): string {
  return `${path}.${process.pid}.${randomBytes(4).toString("hex")}.tmp`;
}

function temporaryPathFor(path: string): string {
  return `${path}.${randomUUID()}.tmp`;
}
