import {type Dirent, fstatSync, lstatSync, readdirSync, realpathSync} from "node:fs";
import {basename, join} from "node:path";
import {readIntoSync, stamp} from "#shared/files/plain-files.ts";
import {UUID} from "#shared/service/ids.ts";
import {isSessionFolderOf} from "#shell/local-projects/tool-folders.ts";
import {parseRow} from "../json-rows.ts";
import {openRegular, tryLstat} from "../session-file-reads.ts";

const MAX_PROJECT_FOLDERS = 1_000;
const MAX_FOLDER_ENTRIES = 2_000;
const MAX_SESSIONS = 100;
const HEAD_BYTES = 131_072;
const TITLE_CHARS = 160;

const NOTICES = {
  none: "No readable Claude Code session metadata was found for this checkout.",
  folders: "There are too many Claude Code project folders to review safely.",
  entries: "This checkout has too many session entries to review safely.",
  skipped: "Some sessions could not be matched safely to this exact checkout.",
} as const;

export interface ClaudeSessionSummary {
  readonly id: string;
  readonly title: string;
  readonly updatedAt: string;
}

export interface ClaudeSessionListing {
  /** Newest first. */
  readonly sessions: readonly ClaudeSessionSummary[];
  readonly notice: string | null;
}

/**
 * Lists the Claude Code sessions that ran in exactly this folder, reading only the metadata at the start of each file.
 */
export function claudeSessions(cwd: string, configHome: string): ClaudeSessionListing {
  const projects = join(configHome, "projects");
  const folders = listUnlinked(projects);
  if (folders === undefined) return {sessions: [], notice: NOTICES.none};
  if (folders.length > MAX_PROJECT_FOLDERS) return {sessions: [], notice: NOTICES.folders};

  const sessions: ClaudeSessionSummary[] = [];
  const seen = new Set<string>();
  const duplicated = new Set<string>();
  let examined = 0;
  let skipped = 0;
  for (const {name} of folders.filter(entry => entry.isDirectory() && isSessionFolderOf(cwd, entry.name))) {
    const folder = join(projects, name);
    if (realpathSync.native(folder) !== folder) {
      skipped++;
      continue;
    }
    const entries = readdirSync(folder, {withFileTypes: true});
    if (entries.length > MAX_FOLDER_ENTRIES) return {sessions: [], notice: NOTICES.entries};
    for (const id of newestSessions(folder, entries)) {
      examined++;
      if (examined > MAX_SESSIONS) {
        skipped++;
        break;
      }
      if (seen.has(id)) {
        duplicated.add(id);
        continue;
      }
      seen.add(id);
      const session = readSummary(join(folder, `${id}.jsonl`), id, cwd);
      if (session === undefined) skipped++;
      else sessions.push(session);
    }
  }
  return {
    sessions: sessions
      .filter(({id}) => !duplicated.has(id))
      .sort((a, b) => Date.parse(b.updatedAt) - Date.parse(a.updatedAt)),
    notice: skipped > 0 || duplicated.size > 0 ? NOTICES.skipped : null,
  };
}

/** Lists a folder, provided that its path contains no symlink. */
function listUnlinked(folder: string): readonly Dirent[] | undefined {
  try {
    return realpathSync.native(folder) === folder ? readdirSync(folder, {withFileTypes: true}) : undefined;
  } catch {
    return undefined;
  }
}

/** Returns a folder's session ids, most recently used first, because only the first ones are examined. */
function newestSessions(folder: string, entries: readonly Dirent[]): readonly string[] {
  return entries
    .filter(entry => entry.isFile() && entry.name.endsWith(".jsonl"))
    .map(({name}) => ({
      id: basename(name, ".jsonl"),
      mtimeMs: tryLstat(join(folder, name))?.mtimeMs ?? 0,
    }))
    .filter(({id}) => UUID.test(id))
    .sort((a, b) => b.mtimeMs - a.mtimeMs)
    .map(({id}) => id);
}

/** Returns a file's summary if its first rows match the file's session id and name no directory but `cwd`. */
function readSummary(file: string, id: string, cwd: string): ClaudeSessionSummary | undefined {
  try {
    const {bytes, mtimeMs, complete} = readMetadataHead(file);
    const lines = bytes.toString().split("\n");
    if (!complete) lines.pop();
    let title = `Claude Code session ${id.slice(0, 8)}`;
    let isNamed = false;
    let isPlaced = false;
    for (const row of lines.map(parseRow)) {
      if (row === undefined) continue;
      if (row.isSidechain === true) return undefined;
      if (typeof row.sessionId === "string") {
        if (row.sessionId !== id) return undefined;
        isNamed = true;
      }
      if (typeof row.cwd === "string") {
        if (realpathSync.native(row.cwd) !== cwd) return undefined;
        isPlaced = true;
      }
      if (row.type === "custom-title" && typeof row.customTitle === "string")
        title = row.customTitle.replace(/[\0-\x08\x0b\x0c\x0e-\x1f\x7f]/g, "").slice(0, TITLE_CHARS);
    }
    return isNamed && isPlaced ? {id, title, updatedAt: new Date(mtimeMs).toISOString()} : undefined;
  } catch {
    return undefined; // The session is unreadable, or its working directory was deleted.
  }
}

interface MetadataHead {
  readonly bytes: Buffer;
  readonly mtimeMs: number;
  /** The whole file was read. */
  readonly complete: boolean;
}

/** Reads the start of a session file, which must not change during the read. */
export function readMetadataHead(path: string, max = HEAD_BYTES): MetadataHead {
  using file = openRegular(path);
  const {descriptor, size, mtimeMs} = file;
  const opened = stamp(fstatSync(descriptor));
  const buffer = Buffer.allocUnsafe(Math.min(size, max));
  const read = readIntoSync(descriptor, buffer);
  const isSame = [fstatSync(descriptor), lstatSync(path)].every(status => stamp(status) === opened);
  if (!isSame || realpathSync.native(path) !== path) throw new Error("The session file changed.");
  return {bytes: buffer.subarray(0, read), mtimeMs, complete: read === size};
}
