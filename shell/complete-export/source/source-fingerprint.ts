import {mkdir} from "node:fs/promises";
import {join} from "node:path";
import {requireGit} from "../export-git.ts";
import type {ExportSession} from "../export-records.ts";
import {type FingerprintOptions, inSession, validFingerprintOptions} from "../export-session.ts";
import {prepareFolderScan} from "./folder-listing.ts";
import {listSource} from "./source-listing.ts";
import {resolveSource} from "./source-resolution.ts";
import {resolveExcludesFile} from "./user-git-files.ts";

/**
 * Returns a digest of a source's history, index and set of files. It reads no file contents, so it is cheap
 * enough to call between expensive steps.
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
