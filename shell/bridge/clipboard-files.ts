import {basename, extname} from "node:path";
import {fileURLToPath} from "node:url";
import {ATTACHMENT_LIMITS} from "#shared/attachment-limits.ts";
import type {ClipboardFile} from "#shared/bridge/device.ts";
import {openPlainFile, readInto} from "#shared/files/plain-files.ts";
import {runProcess} from "#shared/processes/run-process.ts";
import type {Clipboard} from "../electron-types.ts";

export interface ClipboardFilesOptions {
  readonly clipboard: Pick<Clipboard, "read">;
  readonly platform?: string;
  /** Converts a macOS property list to JSON. */
  readonly propertyListToJson?: (list: Buffer) => Promise<string>;
}

const MAX_LIST_BYTES = 65_536;
const PLUTIL_TIMEOUT_MS = 3000;
const UNREADABLE = "Could not read the copied files.";

const MIME_TYPES: Readonly<Record<string, string>> = {
  ".png": "image/png",
  ".jpg": "image/jpeg",
  ".jpeg": "image/jpeg",
  ".gif": "image/gif",
  ".webp": "image/webp",
};

/** Reads the files copied in the file manager. Throws if any of them is unreadable. */
export async function readClipboardFiles({
  clipboard,
  platform = process.platform,
  propertyListToJson = runPlutil,
}: ClipboardFilesOptions): Promise<readonly ClipboardFile[]> {
  // Electron lists copied files as text/uri-list and may hide the raw formats it derived the list from.
  const uriList = await readType(clipboard, "text/uri-list");
  const urls = uriList.length > 0 ? uriList : await readType(clipboard, rawFormat("public.file-url"));
  let paths = copiedUrls(urls.toString());
  if (platform === "darwin") {
    const list = await readType(clipboard, rawFormat("NSFilenamesPboardType"));
    if (list.length > MAX_LIST_BYTES) throw new Error("Copy up to eight files at a time.");
    if (list.length > 0) paths = (await listedPaths(list, propertyListToJson)) ?? paths;
  }
  const distinct = [...new Set(paths)];
  if (distinct.length > ATTACHMENT_LIMITS.count) throw new Error("Paste up to eight files at a time.");

  const files: ClipboardFile[] = [];
  let room = ATTACHMENT_LIMITS.totalBytes;
  for (const path of distinct) {
    const bytes = await readCopiedFile(path, Math.min(room, ATTACHMENT_LIMITS.fileBytes));
    room -= bytes.length;
    const mimeType = MIME_TYPES[extname(path).toLowerCase()] ?? "application/octet-stream";
    files.push({name: basename(path), mimeType, bytes});
  }
  return files;
}

const rawFormat = (format: string) => `electron application/osclipboard;format="${format}"` as const;

/** Never text/plain: a renderer can write that type, and could then read any file by copying its URL. */
type FileListType = "text/uri-list" | ReturnType<typeof rawFormat>;

/** Returns an empty buffer if the clipboard has no data of this type. */
async function readType(clipboard: Pick<Clipboard, "read">, type: FileListType): Promise<Buffer> {
  const parts: Buffer[] = [];
  for (const item of await clipboard.read()) {
    const blob = await item.getType(type).catch(() => null);
    if (blob) parts.push(Buffer.from(await blob.arrayBuffer()), Buffer.from("\n"));
  }
  return Buffer.concat(parts.slice(0, -1));
}

function copiedUrls(text: string): string[] {
  const addresses = text.split(/\r?\n/).filter(line => line.startsWith("file:"));
  try {
    return addresses.map(address => fileURLToPath(address));
  } catch {
    throw new Error(UNREADABLE);
  }
}

async function listedPaths(
  list: Buffer,
  toJson: (list: Buffer) => Promise<string>,
): Promise<string[] | null> {
  const paths: unknown = await toJson(list)
    .then(JSON.parse)
    .catch(() => {
      throw new Error(UNREADABLE);
    });
  return Array.isArray(paths) && paths.every(path => typeof path === "string") ? paths : null;
}

async function readCopiedFile(path: string, largest: number): Promise<Uint8Array> {
  // The file system error would leak the full path to the renderer.
  const unreadable = () => {
    throw new Error(UNREADABLE);
  };
  await using file = await openPlainFile(path).catch(unreadable);
  const before = await file.stat().catch(unreadable);
  if (!before.isFile()) throw new Error("Choose files rather than folders.");
  if (before.size === 0 || before.size > largest)
    throw new Error("Paste files up to 10 MB each and 25 MB in total.");
  const bytes = new Uint8Array(before.size);
  const size = await readInto(file, bytes).catch(unreadable);
  const after = await file.stat().catch(unreadable);
  if (size < before.size || after.size !== before.size)
    throw new Error("The copied file changed. Copy it again.");
  return bytes;
}

async function runPlutil(list: Buffer): Promise<string> {
  const {code, stdout, failure} = await runProcess("/usr/bin/plutil", ["-convert", "json", "-o", "-", "-"], {
    input: list,
    timeoutMs: PLUTIL_TIMEOUT_MS,
    stdout: {maxBytes: MAX_LIST_BYTES},
  });
  if (failure || code !== 0) throw new Error("plutil failed.", {cause: failure});
  return stdout.toString();
}
