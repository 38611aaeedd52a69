import type {ProjectHistoryResult} from "#shared/bridge/transcripts.ts";
import type {ChannelOptions} from "../bridge/channels.ts";
import {onlyTrusted} from "../bridge/sender-check.ts";
import type {CheckoutLookup} from "./checkout-lookup.ts";
import {ID_CHARS} from "./history-text.ts";
import {claudeFolder, codexFolder, type ToolFolderOptions} from "./tool-folders.ts";
import {createTranscriptThread, type TranscriptThread} from "./transcript-thread.ts";

export {PROJECT_HISTORY_NOTICES} from "./history-context.ts";

const DEFAULT_DEADLINE_MS = 45_000;

export interface ProjectHistoryReader {
  /** The conversations that local agents had in a checkout. Fails only for a checkout that is not there. */
  read(checkoutId: string): Promise<ProjectHistoryResult>;
}

export interface HistoryReaderOptions extends ToolFolderOptions {
  readonly discovery: CheckoutLookup;
  readonly now?: () => number;
  /** How long one read may take. */
  readonly deadlineMs?: number;
  /** Starts the thread of one read, which ends with it: a long one holds nobody else up. */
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

/** Answers the pages' requests for the conversations of a checkout. */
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
