import type {Stats} from "node:fs";
import {lstat, realpath} from "node:fs/promises";
import {basename, join} from "node:path";
import type {CodexMirror, TranscriptHints} from "#shared/bridge/transcripts.ts";
import {isErrno} from "#shared/files/errno.ts";
import {openPlainFile, readInto, stamp} from "#shared/files/plain-files.ts";
import {textOf} from "#shared/service/fields.ts";
import {UUID} from "#shared/service/ids.ts";
import {tryParseJson} from "#shared/text/json.ts";
import {codexRoot, SESSION_ID, type ToolFolderOptions} from "../local-projects/tool-folders.ts";
import {oneLine, TITLE_CHARS} from "./history/history-text.ts";
import {objectsIn} from "./json-rows.ts";

export const LEDGER_FILE = "external_agent_session_imports.json";
export const SESSION_INDEX_FILE = "session_index.jsonl";
export const MAX_MIRRORS = 100_000;

const LEDGER_BYTES = 8 * 1024 * 1024;
const INDEX_BYTES = 16 * 1024 * 1024;
const INDEX_LINE_BYTES = 64 * 1024;
const MAX_TITLES = 100_000;
const LINE_FEED = 0x0a;

const strictUtf8 = new TextDecoder("utf-8", {fatal: true});

type CodexHomeOptions = Pick<ToolFolderOptions, "codexHome" | "homeDirectory">;

interface MirroredSessions {
  readonly status: TranscriptHints["ledger"];
  readonly mirrors: readonly CodexMirror[];
}

/**
 * Reads from the Codex home which sessions were imported from Claude Code, and their custom titles. Nothing else in
 * those files leaves this computer. Large files are slow, so run this in a worker thread.
 */
export async function readTranscriptHints(options: CodexHomeOptions = {}): Promise<TranscriptHints> {
  const [{status, mirrors}, codexTitles] = await Promise.all([
    readCodexMirroredSessions(options).catch((): MirroredSessions => ({status: "unreadable", mirrors: []})),
    readCodexSessionTitles(options).catch(() => ({})),
  ]);
  return {ledger: status, mirrors, codexTitles};
}

/**
 * Lists the Codex sessions imported from Claude Code. An oversized ledger is never read partially, since some
 * conversations would then be copied twice.
 */
export async function readCodexMirroredSessions({
  maxMirrors = MAX_MIRRORS,
  ...folders
}: CodexHomeOptions & {readonly maxMirrors?: number} = {}): Promise<MirroredSessions> {
  const ledger = await readStable(join(await codexRoot(folders), LEDGER_FILE), LEDGER_BYTES, {whole: true});
  if (typeof ledger === "string") return {status: ledger, mirrors: []};
  const found = new Map<string, CodexMirror>();
  try {
    for (const record of objectsIn(strictUtf8.decode(ledger.bytes))) {
      const id = textOf(record, "imported_thread_id");
      if (id === undefined || !UUID.test(id) || found.has(id)) continue;
      found.set(id, {codexSessionId: id, claudeSessionId: claudeSessionOf(textOf(record, "source_path"))});
      if (found.size > maxMirrors) return {status: "unreadable", mirrors: []};
    }
  } catch {
    return {status: "unreadable", mirrors: []};
  }
  const mirrors = [...found.values()].sort((a, b) => (a.codexSessionId < b.codexSessionId ? -1 : 1));
  return {status: "read", mirrors};
}

/** Reads custom Codex session titles by session id. */
export async function readCodexSessionTitles(
  options: CodexHomeOptions = {},
): Promise<Readonly<Record<string, string>>> {
  const index = await readStable(join(await codexRoot(options), SESSION_INDEX_FILE), INDEX_BYTES);
  const titles = new Map<string, string>();
  if (typeof index === "string") return {};
  const {bytes, offset} = index;
  // A read that starts mid-file may start mid-line.
  let start = offset > 0 ? lineEnd(bytes, 0) + 1 : 0;
  while (start < bytes.length) {
    const end = lineEnd(bytes, start);
    if (end - start <= INDEX_LINE_BYTES) addTitle(titles, bytes.toString("utf8", start, end));
    start = end + 1;
  }
  return Object.fromEntries(titles);
}

function lineEnd(bytes: Buffer, start: number): number {
  const end = bytes.indexOf(LINE_FEED, start);
  return end < 0 ? bytes.length : end;
}

function addTitle(titles: Map<string, string>, line: string): void {
  // Another program writes this file; malformed lines are skipped.
  const row = tryParseJson(line);
  const id = textOf(row, "id");
  if (id === undefined || !SESSION_ID.test(id)) return;
  const title = oneLine(textOf(row, "thread_name"), TITLE_CHARS);
  if (title && (titles.has(id) || titles.size < MAX_TITLES)) titles.set(id, title);
}

function claudeSessionOf(source = ""): string | null {
  const stem = basename(source, ".jsonl");
  return UUID.test(stem) ? stem : null;
}

/**
 * Reads the last `max` bytes of a regular file that must not change meanwhile. With `whole`, a longer file is not read
 * at all.
 */
async function readStable(
  path: string,
  max: number,
  {whole = false} = {},
): Promise<{readonly bytes: Buffer; readonly offset: number} | "absent" | "unreadable"> {
  let before: Stats;
  try {
    before = await lstat(path);
  } catch (error) {
    return isErrno(error, "ENOENT") ? "absent" : "unreadable";
  }
  try {
    if (!before.isFile() || (whole && before.size > max) || (await realpath(path)) !== path)
      return "unreadable";
    await using file = await openPlainFile(path);
    if (stamp(await file.stat()) !== stamp(before)) return "unreadable";
    const offset = Math.max(0, before.size - max);
    const bytes = Buffer.allocUnsafe(before.size - offset);
    if ((await readInto(file, bytes, offset)) < bytes.length) return "unreadable";
    return stamp(await file.stat()) === stamp(before) ? {bytes, offset} : "unreadable";
  } catch {
    return "unreadable";
  }
}
