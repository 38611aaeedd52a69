import {lstat, mkdir} from "node:fs/promises";
import {basename, dirname, join, resolve} from "node:path";
import {isDeepStrictEqual} from "node:util";
import {makePrivateFolder, removePrivateFolder, within} from "#shared/files/plain-files.ts";
import {lowerLimits} from "#shared/repository-transfer/manifest-values.ts";
import {
  type RepositoryTransferValidation,
  type TransferLimits,
  validateRepositoryTransferV2,
} from "#shared/repository-transfer/repository-transfer.ts";
import {
  RepositoryTransferError,
  refuseTransfer,
  sourceError,
} from "#shared/repository-transfer/transfer-errors.ts";
import {createTimeSlicer, runTimeSliced, type Steps} from "#shared/time-slicing.ts";
import {writeNewFile} from "../files/private-files.ts";
import {canonicalDirectory} from "../git/metadata-reads.ts";
import {layoutFor, type RepositoryLayout} from "../git/repository-layout.ts";
import {checkNotAborted, git} from "../git/sealed-git.ts";
import {sealedManifest} from "./manifest-writer.ts";
import {storeObjects} from "./object-walk.ts";
import {metadata} from "./source-metadata.ts";
import {isSameScan, scanTree} from "./tree-scan.ts";

export {internals, type RepositoryTransferInternals} from "../git/repository-layout.ts";

const DEFAULT_TIMEOUT_MS = 120_000;
const MAX_TIMEOUT_MS = 600_000;

export interface RepositoryExportOptions {
  /** The archive's folder. It must not exist yet; its parent must. */
  readonly outputDirectory: string;
  readonly signal?: AbortSignal;
  /** Overrides that lower the format's limits. */
  readonly limits?: Readonly<Partial<TransferLimits>>;
  /** For the whole export, including validation of the archive. */
  readonly timeoutMs?: number;
}

/**
 * Archives a checkout with its full history, index and working tree, and returns the result of running the
 * receiver's validator on it. Nothing is filtered: the caller decides what may be shared. The source is never
 * modified, and a failed export leaves nothing behind.
 */
export async function exportRepositoryTransferV2(
  sourceDirectory: string,
  options: RepositoryExportOptions,
): Promise<RepositoryTransferValidation> {
  const limits = limitsFor(options.limits);
  const {outputDirectory, timeoutMs = DEFAULT_TIMEOUT_MS} = options;
  if (
    typeof sourceDirectory !== "string" ||
    typeof outputDirectory !== "string" ||
    !Number.isSafeInteger(timeoutMs) ||
    timeoutMs < 1 ||
    timeoutMs > MAX_TIMEOUT_MS
  )
    throw sourceError("INVALID_ARGUMENT");
  const timer = AbortSignal.timeout(timeoutMs);
  const signal = options.signal === undefined ? timer : AbortSignal.any([timer, options.signal]);
  checkNotAborted(signal);

  const root = await canonicalDirectory(sourceDirectory);
  const target = resolve(outputDirectory);
  const output = join(await canonicalDirectory(dirname(target)), basename(target));
  const layout = await layoutFor(root);
  for (const folder of [root, layout.gitDir, layout.commonDir, layout.objects])
    if (within(folder, output) || within(output, folder)) throw sourceError("INVALID_DESTINATION");

  await mkdir(output, {mode: 0o700});
  const {dev, ino} = await lstat(output);
  try {
    await fillArchive(layout, output, signal, limits);
    const validation = await validateRepositoryTransferV2(output, {limits, signal});
    checkNotAborted(signal);
    return validation;
  } catch (error) {
    const now = await lstat(output).catch(() => undefined);
    // Do not remove a folder that replaced ours.
    if (now?.isDirectory() && now.dev === dev && now.ino === ino) await removePrivateFolder(output);
    // After an abort, report the abort instead of whatever error it caused.
    if (!(error instanceof RepositoryTransferError)) checkNotAborted(signal);
    throw error;
  }
}

/** Applies overrides, which may only lower the format's limits. */
export function limitsFor(overrides: Readonly<Partial<TransferLimits>> = {}): TransferLimits {
  const limits = lowerLimits(overrides, 0);
  if (limits === undefined) throw sourceError("INVALID_LIMITS");
  return limits;
}

async function fillArchive(
  layout: RepositoryLayout,
  output: string,
  signal: AbortSignal,
  limits: TransferLimits,
): Promise<void> {
  const {root} = layout;
  const slicer = createTimeSlicer();
  const finish = <Result>(steps: Steps<Result>) =>
    runTimeSliced(steps, slicer, () => checkNotAborted(signal));
  await mkdir(join(output, "objects"), {mode: 0o700});
  await mkdir(join(output, "files"), {mode: 0o700});
  const control = await makePrivateFolder("control-", output);
  const before = await metadata(root, control, signal, limits);
  if (!isDeepStrictEqual(before.layout, layout))
    refuseTransfer("SOURCE_CHANGED", "The Git metadata location changed during export.");
  await mkdir(join(control, "template"));
  await git(
    [
      "init",
      "--bare",
      "--quiet",
      `--template=${join(control, "template")}`,
      `--object-format=${before.objectFormat}`,
      join(control, "repo.git"),
    ],
    control,
    signal,
  );
  const working = await scanTree(root, output, signal, limits);
  const {objects, totalObjectBytes} = await storeObjects(before, control, output, signal, limits);
  if (before.indexBytes !== undefined) await writeNewFile(join(output, "index.bin"), before.indexBytes);

  const after = await metadata(root, control, signal, limits);
  const rescan = await scanTree(root, undefined, signal, limits);
  if (after.fingerprint !== before.fingerprint || !(await finish(isSameScan(rescan, working))))
    refuseTransfer(
      "SOURCE_CHANGED",
      "The original repository or source files changed during export. Refresh and export again.",
    );
  await removePrivateFolder(control);

  const manifest = await finish(
    sealedManifest({
      format: "repository-transfer-v2",
      version: 2,
      objectFormat: before.objectFormat,
      head: before.head,
      refs: before.refs,
      objects,
      index: before.index,
      files: working.files,
      directories: working.directories,
      completeness: {
        complete: true,
        fileCount: working.files.length,
        totalFileBytes: working.totalFileBytes,
        objectCount: objects.length,
        totalObjectBytes,
      },
    }),
  );
  if (manifest.length > limits.maxManifestBytes)
    refuseTransfer("LIMIT_EXCEEDED", "The repository manifest exceeds the supported capacity.");
  await writeNewFile(join(output, "manifest.json"), manifest);
}
