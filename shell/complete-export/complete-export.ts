import {chmod, lstat, mkdir, readdir, rm} from "node:fs/promises";
import {basename, dirname, join, resolve} from "node:path";
import {within} from "../../shared/files/plain-files.ts";
import {canonicalDirectory} from "../git/metadata-reads.ts";
import {exportAttempt} from "./export-attempt.ts";
import {gitFailureCode, normalize, refuse} from "./export-errors.ts";
import {requireGit, sleep} from "./export-git.ts";
import type {ExportSession, ExportSource, FullProjectExport} from "./export-records.ts";
import {
  type FingerprintOptions,
  type FullExportOptions,
  openSession,
  validFingerprintOptions,
  validOptions,
} from "./export-session.ts";
import {prepareFolderScan} from "./folder-listing.ts";
import {listSource} from "./source-listing.ts";
import {resolveSource} from "./source-resolution.ts";
import {resolveAttributesFile, resolveExcludesFile} from "./user-git-files.ts";

export {
  FULL_PROJECT_FORMAT as FULL_EXPORT_FORMAT,
  WORKING_REF,
} from "../../shared/complete-copy/copy-names.ts";
export {IMPORT_IDENTITY} from "../../shared/import-identity.ts";
export {FullExportError} from "./export-errors.ts";
export {MIN_GIT_VERSION} from "./export-git.ts";
export type {FullExportProgress, FullProjectExport, FullProjectExportPart} from "./export-records.ts";
export type {FingerprintOptions, FullExportOptions} from "./export-session.ts";
export {DEFAULT_FOLDER_EXCLUDES} from "./folder-listing.ts";
export const internals = Object.freeze({gitFailureCode});

const DEFAULT_ATTEMPTS = 3;
const ATTEMPT_RETRY_MS = 1000;

/**
 * Copies a checkout, or a plain folder, with its whole history and its uncommitted work into a new folder that
 * then holds the parts of the copy and nothing else. Fails only with a `FullExportError`, and then leaves nothing
 * behind. The source is never written to. A source that changes meanwhile is tried again.
 */
export async function createFullProjectExport(
  checkoutPath: string,
  options: FullExportOptions,
): Promise<FullProjectExport> {
  validOptions(checkoutPath, options);
  return await inSession(options, async opened => {
    const git = await requireGit(opened, options.gitVersion);
    const source = await resolveSource(opened, checkoutPath);
    const {globalExcludesFile, globalAttributesFile, attempts = DEFAULT_ATTEMPTS} = options;
    const session: ExportSession = {
      ...opened,
      excludesFile: await resolveExcludesFile(opened, source, globalExcludesFile),
      attributesFile: await resolveAttributesFile(opened, source, globalAttributesFile),
      systemAttributes: globalAttributesFile !== null,
    };
    const output = await createOutput(source, options.outputDirectory);
    try {
      for (let attempt = 1; ; attempt++) {
        try {
          const result = await exportAttempt(session, source, output.path, attempt);
          return Object.freeze({...result, attempts: attempt, git});
        } catch (error) {
          const refusal = normalize(error, session.userSignal);
          if (refusal.code !== "SOURCE_CHANGED" || attempt >= attempts) throw refusal;
          await output.empty();
          await sleep(ATTEMPT_RETRY_MS, session.signal);
        }
      }
    } catch (error) {
      await output.remove();
      throw error;
    }
  });
}

/**
 * A text that stays the same as long as a source's history, index and set of files do. It reads no file's content,
 * so it is cheap enough to ask between expensive steps.
 */
export async function sourceFingerprint(
  checkoutPath: string,
  options: FingerprintOptions = {},
): Promise<string> {
  validFingerprintOptions(checkoutPath, options);
  return await inSession(options, async opened => {
    await requireGit(opened);
    const source = await resolveSource(opened, checkoutPath);
    const excludesFile = await resolveExcludesFile(opened, source, options.globalExcludesFile);
    const session: ExportSession = {...opened, excludesFile};
    const control = join(session.probe, "control");
    const template = join(control, "empty-template");
    await mkdir(control, {mode: 0o700});
    await mkdir(template, {mode: 0o700});
    if (source.kind === "folder") await prepareFolderScan(session, control, template);
    return (await listSource(session, source, control, "index.copy")).view.fingerprint;
  });
}

async function inSession<Result>(
  options: Parameters<typeof openSession>[0],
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

interface OutputFolder {
  readonly path: string;
  /** Refuses when something else has taken the folder's place. */
  empty(): Promise<void>;
  /** Leaves alone what has taken the folder's place. */
  remove(): Promise<void>;
}

async function createOutput(source: ExportSource, requested: string): Promise<OutputFolder> {
  const wanted = resolve(requested);
  const parent = await canonicalDirectory(dirname(wanted)).catch(() => refuse("INVALID_REQUEST"));
  const path = join(parent, basename(wanted));
  const folders = [source.checkout, source.toplevel];
  if (source.kind === "git") folders.push(source.gitDir, source.commonDir, source.objects);
  if (folders.some(folder => within(folder, path) || within(path, folder))) refuse("INVALID_REQUEST");
  await mkdir(path, {mode: 0o700}).catch(() => refuse("INVALID_REQUEST"));
  await chmod(path, 0o700);
  const created = await lstat(path);
  const isOurs = async () => {
    const now = await lstat(path).catch(() => undefined);
    return now?.dev === created.dev && now.ino === created.ino;
  };
  return {
    path,
    async empty() {
      if (!(await isOurs())) refuse("INTERNAL");
      for (const name of await readdir(path)) await rm(join(path, name), {recursive: true, force: true});
    },
    async remove() {
      // The refusal on its way to the caller matters more than what cannot be removed.
      if (await isOurs()) await rm(path, {recursive: true, force: true}).catch(() => {});
    },
  };
}
