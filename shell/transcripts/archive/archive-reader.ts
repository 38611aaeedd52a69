import {isAbsolute, join, resolve} from "node:path";
import type {HistoryArchiveRecordPage, HistoryArchiveSourcePage} from "#shared/bridge/transcripts.ts";
import type {CheckoutLookup} from "#shell/local-projects/checkout-lookup.ts";
import {claudeFolder, codexFolder, type ToolFolderOptions} from "#shell/local-projects/tool-folders.ts";
import type {WorkThread} from "#shell/threads/work-thread.ts";
import {isRow, type JsonRow} from "../json-rows.ts";
import {refuseArchive} from "./archive-errors.ts";
import type {ArchiveScope} from "./archive-sources.ts";
import {scopeOf} from "./archive-tokens.ts";
import type {ArchiveWork} from "./archive-work.ts";

const MAX_ID_CHARS = 256;

/** Reads a checkout's saved transcripts as historical data. Both methods validate their arguments. */
export interface ProjectHistoryArchiveReader {
  /** Returns the next page of the checkout's transcripts; takes `HistoryArchiveListOptions`. */
  list(checkoutId: unknown, options?: unknown): Promise<HistoryArchiveSourcePage>;
  /** Returns the next page of one transcript's records; takes `HistoryArchiveReadOptions`. */
  read(checkoutId: unknown, options: unknown): Promise<HistoryArchiveRecordPage>;
}

export interface ArchiveReaderOptions extends ToolFolderOptions {
  readonly discovery: CheckoutLookup;
  /** The worker thread that builds pages, off the main process's event loop. */
  readonly thread: Pick<WorkThread<ArchiveWork>, "call">;
  /** Identifies the owner when several share one discovery. */
  readonly ownerScope?: string;
  readonly now?: () => number;
}

/** Creates a reader. Its cursors and references are valid only for this instance. */
export function createProjectHistoryArchiveReader({
  discovery,
  thread,
  ownerScope = "",
  now = Date.now,
  ...folders
}: ArchiveReaderOptions): ProjectHistoryArchiveReader {
  if (ownerScope.length > MAX_ID_CHARS) refuseArchive("INVALID_REQUEST");
  const key = crypto.getRandomValues(new Uint8Array(32));
  const roots = {
    codex: join(resolve(codexFolder(folders)), "sessions"),
    "claude-code": join(resolve(claudeFolder(folders)), "projects"),
  };

  async function archiveOf(checkoutId: unknown): Promise<ArchiveScope> {
    if (typeof checkoutId !== "string" || !checkoutId || checkoutId.length > MAX_ID_CHARS)
      return refuseArchive("INVALID_REQUEST");
    const {checkout, presence} = await discovery
      .getCheckout(checkoutId)
      .catch(() => refuseArchive("INVALID_REQUEST"));
    const {path} = checkout;
    if (!isAbsolute(path)) refuseArchive("INVALID_REQUEST");
    return {
      roots,
      checkout: path,
      inUse: presence?.inUse,
      key,
      scope: scopeOf(ownerScope, checkoutId, path),
      now: now(),
    };
  }

  return Object.freeze({
    async list(checkoutId: unknown, options: unknown = {}) {
      const request = onlyKeys(options, ["cursor", "limit"]);
      return thread.call("listSources", await archiveOf(checkoutId), request);
    },
    async read(checkoutId: unknown, options: unknown) {
      const request = onlyKeys(options, ["source", "cursor", "limit", "resume"]);
      const page = await thread.call("readRecords", await archiveOf(checkoutId), request);
      return {...page, records: page.records.map(record => JSON.parse(record))};
    },
  });
}

function onlyKeys(options: unknown, keys: readonly string[]): JsonRow {
  if (!isRow(options) || !Object.keys(options).every(key => keys.includes(key)))
    refuseArchive("INVALID_REQUEST");
  return options;
}
