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
  /** Must not exist yet, but its parent must. It will contain only the parts. */
  readonly outputDirectory: string;
  readonly signal?: AbortSignal;
  readonly onProgress?: (progress: FullExportProgress) => void;
  /**
   * The user's global ignore file. Default: resolved as Git does. Null: none, not even the repository's
   * `core.excludesFile`.
   */
  readonly globalExcludesFile?: string | null;
  /** The user's global attributes file. Default: resolved as Git does. Null: only the repository's own. */
  readonly globalAttributesFile?: string | null;
  readonly homeDirectory?: string;
  /** The total number of attempts for a source that keeps changing. Default: 3. */
  readonly attempts?: number;
}

/** Dependencies that tests replace. */
export interface ProjectExportOptions extends FullExportOptions {
  readonly now?: () => number;
  readonly statfs?: FreeSpaceQuery;
  /** Used instead of the output of `git --version`. */
  readonly gitVersion?: string;
  /** The parent of the scratch folder. Default: the system's temporary folder. */
  readonly tempDirectory?: string;
  readonly testHooks?: ExportHooks;
}

export type FingerprintOptions = Pick<FullExportOptions, "signal" | "globalExcludesFile" | "homeDirectory">;

const MAX_ATTEMPTS = 10;

/** Throws INVALID_REQUEST for malformed options, before anything is created. */
export function validOptions(checkoutPath: string, options: FullExportOptions): void {
  validFingerprintOptions(checkoutPath, options);
  const {outputDirectory, globalAttributesFile, attempts, maxProjectBytes, maxTreeBytes, maxFiles} = options;
  const valid =
    validAbsolute(outputDirectory) &&
    isOptionalFile(globalAttributesFile) &&
    [attempts, maxProjectBytes, maxTreeBytes, maxFiles].every(
      limit => limit === undefined || (Number.isSafeInteger(limit) && limit > 0),
    ) &&
    (attempts === undefined || attempts <= MAX_ATTEMPTS);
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

/** Runs `action` in a session and closes it afterwards. Every error is normalized to a `FullExportError`. */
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
      // A leftover scratch folder must not change the export's outcome.
      await removePrivateFolder(probe).catch(() => {});
    },
  };
}

/** Keeps the reported byte count monotonic although files and attempts may restart. */
function progressReporter(onProgress: FullExportOptions["onProgress"]): ProgressReporter {
  let highest = 0;
  return (stage, fraction, completed, total, files) => {
    highest = Math.max(highest, completed);
    const progress = {stage, fraction, completedBytes: highest, totalBytes: Math.max(total, highest)};
    onProgress?.(files === undefined ? progress : {...progress, files});
  };
}
