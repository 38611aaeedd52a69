import type {ProjectHistoryResult} from "#shared/bridge/transcripts.ts";
import type {ChannelOptions} from "#shell/bridge/channels.ts";
import {onlyTrusted} from "#shell/bridge/sender-check.ts";
import type {CheckoutLookup} from "#shell/local-projects/checkout-lookup.ts";
import {claudeFolder, codexFolder, type ToolFolderOptions} from "#shell/local-projects/tool-folders.ts";
import {createTranscriptThread, type TranscriptThread} from "../transcript-thread.ts";
import {ID_CHARS} from "./history-text.ts";

export {PROJECT_HISTORY_NOTICES} from "./history-context.ts";

const DEFAULT_DEADLINE_MS = 45_000;

export interface ProjectHistoryReader {
  /** Reads the local agents' conversations in a checkout. Rejects only if the checkout is unavailable. */
  read(checkoutId: string): Promise<ProjectHistoryResult>;
}

export interface HistoryReaderOptions extends ToolFolderOptions {
  readonly discovery: CheckoutLookup;
  readonly now?: () => number;
  /** Time budget for one read. */
  readonly deadlineMs?: number;
  /** Starts a worker thread for a single read, so that a long read does not delay others. */
  readonly startThread?: () => Pick<TranscriptThread, "call"> & AsyncDisposable;
}

export function createProjectHistoryReader({
  discovery,
  now = Date.now,
  deadlineMs = DEFAULT_DEADLINE_MS,
  startThread = createTranscriptThread,
  ...folders
}: HistoryReaderOptions): ProjectHistoryReader {
  const codexHome = codexFolder(folders);
  const claudeConfigDir = claudeFolder(folders);
  return {
    async read(checkoutId) {
      const {checkout} = await discovery.getCheckout(checkoutId);
      await using thread = startThread();
      return await thread.call("readHistory", {
        checkout: checkout.path,
        codexHome,
        claudeConfigDir,
        startedAt: now(),
        deadlineMs,
      });
    },
  };
}

/** Registers the IPC handler for a checkout's conversation history. */
export function registerProjectHistory({
  handlers,
  trusted,
  reader,
}: ChannelOptions & {readonly reader: ProjectHistoryReader}): void {
  onlyTrusted(handlers, trusted).handle("kivo:projects:history", (_event, ...args) => {
    const [checkoutId] = args;
    if (args.length !== 1 || typeof checkoutId !== "string" || !checkoutId || checkoutId.length > ID_CHARS)
      throw new Error("Choose a project from the local project list.");
    return reader.read(checkoutId);
  });
}
