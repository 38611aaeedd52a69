import {chmod, lstat, mkdir, readdir, rm} from "node:fs/promises";
import {basename, dirname, join, resolve} from "node:path";
import {isSameFile, within} from "#shared/files/plain-files.ts";
import {canonicalDirectory} from "../git/metadata-reads.ts";
import {exportAttempt} from "./export-attempt.ts";
import {normalize, refuse} from "./export-errors.ts";
import {requireGit, sleep} from "./export-git.ts";
import type {ExportSession, ExportSource, FullProjectExport} from "./export-records.ts";
import {inSession, type ProjectExportOptions} from "./export-session.ts";
import {resolveSource} from "./source/source-resolution.ts";
import {resolveAttributesFile, resolveExcludesFile} from "./source/user-git-files.ts";

const DEFAULT_ATTEMPTS = 3;
const ATTEMPT_RETRY_MS = 1000;

/**
 * Exports a source, retrying if it changes meanwhile. Uses synchronous I/O, so it belongs in a worker thread.
 */
export async function exportProject(
  checkoutPath: string,
  options: ProjectExportOptions,
): Promise<FullProjectExport> {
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
          return {...result, attempts: attempt, git};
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

interface OutputFolder {
  readonly path: string;
  /** Throws if the folder has been replaced. */
  empty(): Promise<void>;
  /** Does nothing if the folder has been replaced. */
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
    return now !== undefined && isSameFile(now, created);
  };
  return {
    path,
    async empty() {
      if (!(await isOurs())) refuse("INTERNAL");
      for (const name of await readdir(path)) await rm(join(path, name), {recursive: true, force: true});
    },
    async remove() {
      // A cleanup failure must not mask the original error.
      if (await isOurs()) await rm(path, {recursive: true, force: true}).catch(() => {});
    },
  };
}
