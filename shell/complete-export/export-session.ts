import {realpath, statfs} from "node:fs/promises";
import {devNull, homedir} from "node:os";
import {resolve} from "node:path";
import {makePrivateFolder, removePrivateFolder, validAbsolute} from "#shared/files/plain-files.ts";
import {normalize, refuse} from "./export-errors.ts";
import type {
  ExportHooks,
  ExportLimits,
  ExportSession,
  FreeSpaceQuery,
  FullExportProgress,
  ProgressReporter,
} from "./export-records.ts";

export interface FullExportOptions extends ExportLimits {
  /** A folder that does not exist yet, in one that does. It will hold the parts and nothing else. */
  readonly outputDirectory: string;
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: FullExportProgress) => void;
  /** The user's ignore file for all repositories. Absent: as Git finds it. Null: none, the repository's included. */
  readonly globalExcludesFile?: string | null;
  /** The user's attributes file for all repositories. Absent: as Git finds it. Null: the repository's own only. */
  readonly globalAttributesFile?: string | null;
  readonly homeDirectory?: string;
  /** How often a source that keeps changing is tried in all; 3 when absent. */
  readonly attempts?: number;
}

/** The outer world of an export, which tests replace. */
export interface ProjectExportOptions extends FullExportOptions {
  readonly now?: () => number;
  readonly statfs?: FreeSpaceQuery;
  /** A version text to judge in place of the installed Git's. */
  readonly gitVersion?: string;
  /** The parent of the scratch folder. Default: the system's temporary folder. */
  readonly tempDirectory?: string;
  readonly testHooks?: ExportHooks;
}

/** What a fingerprint needs to know; the same meaning as in a whole export. */
export type FingerprintOptions = Pick<FullExportOptions, "signal" | "globalExcludesFile" | "homeDirectory">;

const MOST_ATTEMPTS = 10;

/** Refuses a malformed request before anything is created. */
export function validOptions(checkoutPath: string, options: FullExportOptions): void {
  validFingerprintOptions(checkoutPath, options);
  const {outputDirectory, globalAttributesFile, attempts, maxProjectBytes, maxTreeBytes, maxFiles} = options;
  const valid =
    validAbsolute(outputDirectory) &&
    isOptionalFile(globalAttributesFile) &&
    [attempts, maxProjectBytes, maxTreeBytes, maxFiles].every(
      limit => limit === undefined || (Number.isSafeInteger(limit) && limit > 0),
    ) &&
    (attempts === undefined || attempts <= MOST_ATTEMPTS);
  if (!valid) refuse("INVALID_REQUEST");
}

export function validFingerprintOptions(checkoutPath: string, options: FingerprintOptions): void {
  const valid =
    validAbsolute(checkoutPath) &&
    typeof options === "object" &&
    options !== null &&
    (options.signal === undefined || options.signal instanceof AbortSignal) &&
    (options.homeDirectory === undefined || validAbsolute(options.homeDirectory)) &&
    isOptionalFile(options.globalExcludesFile);
  if (!valid) refuse("INVALID_REQUEST");
}

const isOptionalFile = (file: unknown) => file === undefined || file === null || validAbsolute(file);

/** Gives an action what one call works with, and takes it away afterwards. Every failure becomes a refusal. */
export async function inSession<Result>(
  options: Omit<ProjectExportOptions, "outputDirectory">,
  action: (session: ExportSession) => Promise<Result>,
): Promise<Result> {
  let session: ExportSession | undefined;
  try {
    session = await openSession(options);
    return await action(session);
  } catch (error) {
    throw normalize(error, options.signal);
  } finally {
    await session?.close();
  }
}

/** Opens a session: a signal of its own, a private scratch folder, and the progress reporter. */
async function openSession(options: Omit<ProjectExportOptions, "outputDirectory">): Promise<ExportSession> {
  const {signal: userSignal, maxProjectBytes, maxTreeBytes, maxFiles} = options;
  const homeDirectory = options.homeDirectory ?? homedir();
  const home = await realpath(homeDirectory).catch(() => resolve(homeDirectory));
  const probe = await makePrivateFolder("tobble-full-export-", options.tempDirectory);
  const internal = new AbortController();
  const onAbort = () => internal.abort();
  if (userSignal?.aborted) onAbort();
  else userSignal?.addEventListener("abort", onAbort, {once: true});
  return {
    signal: internal.signal,
    userSignal,
    probe,
    home,
    hooks: options.testHooks ?? {},
    excludesFile: devNull,
    attributesFile: devNull,
    systemAttributes: false,
    now: options.now ?? Date.now,
    statfs: options.statfs ?? (folder => statfs(folder)),
    limits: {maxProjectBytes, maxTreeBytes, maxFiles},
    report: progressReporter(options.onProgress),
    async close() {
      userSignal?.removeEventListener("abort", onAbort);
      internal.abort();
      // A scratch folder that cannot be removed changes nothing about the answer.
      await removePrivateFolder(probe).catch(() => {});
    },
  };
}

/** Passes progress on with a byte count that never falls, although files and attempts may start again. */
function progressReporter(onProgress: FullExportOptions["onProgress"]): ProgressReporter {
  let highest = 0;
  return (stage, fraction, completed, total, files) => {
    highest = Math.max(highest, completed);
    const progress = {stage, fraction, completedBytes: highest, totalBytes: Math.max(total, highest)};
    onProgress?.(files === undefined ? progress : {...progress, files});
  };
}
