import type {GitObjectFormat} from "#shared/bytes/digests.ts";
import {readManifestText} from "../manifest-text.ts";
import {count, objectKeys, requireObjectFormat, snapshotDigest} from "../manifest-values.ts";
import {refuseTransfer} from "../transfer-errors.ts";
import type {ValidationContext} from "./validation-context.ts";

/** A manifest with a valid shape and digest, whose lists have not yet been checked against the archive. */
export interface ListedManifest {
  readonly objectFormat: GitObjectFormat;
  readonly head: unknown;
  readonly refs: readonly unknown[];
  readonly objects: readonly unknown[];
  readonly index: unknown;
  readonly files: readonly unknown[];
  readonly directories: readonly unknown[];
  readonly completeness: Readonly<Record<(typeof COUNTS)[number], unknown>>;
  readonly snapshotSha256: string;
  /** Digest of the stored file's bytes. */
  readonly manifestSha256: string;
}

const COUNTS = ["fileCount", "totalFileBytes", "objectCount", "totalObjectBytes"] as const;

export async function readManifest({entries, limits, finish}: ValidationContext): Promise<ListedManifest> {
  const stored = await entries.read("manifest.json", {maximum: limits.maxManifestBytes, collect: true});
  const value = await finish(readManifestText(stored.bytes ?? Buffer.alloc(0)));
  const manifest = objectKeys(value, [
    "format",
    "version",
    "objectFormat",
    "head",
    "refs",
    "objects",
    "index",
    "files",
    "directories",
    "completeness",
    "source",
  ]);
  if (manifest.format !== "repository-transfer-v2" || manifest.version !== 2)
    refuseTransfer("INVALID_MANIFEST", "Unsupported repository transfer format.");
  const objectFormat = requireObjectFormat(manifest.objectFormat);

  const refs = listOf(manifest.refs, "refs");
  const objects = listOf(manifest.objects, "objects");
  const files = listOf(manifest.files, "files");
  const directories = listOf(manifest.directories, "directories");
  count(files.length, limits.maxFiles, "File count");
  count(directories.length, limits.maxDirectories, "Directory count");
  count(objects.length, limits.maxObjects, "Object count");
  count(refs.length, limits.maxObjects, "Reference count");

  const {snapshotSha256} = objectKeys(manifest.source, ["snapshotSha256"]);
  const digest = await finish(snapshotDigest(value));
  if (snapshotSha256 !== digest)
    refuseTransfer("INCOMPLETE_TRANSFER", "The complete source manifest digest does not match.");
  const completeness = objectKeys(manifest.completeness, ["complete", ...COUNTS]);
  if (completeness.complete !== true)
    refuseTransfer("INCOMPLETE_TRANSFER", "Partial repository transfers are not accepted.");

  const {head, index} = manifest;
  const manifestSha256 = stored.digest;
  return {
    objectFormat,
    head,
    refs,
    objects,
    index,
    files,
    directories,
    completeness,
    snapshotSha256: digest,
    manifestSha256,
  };
}

function listOf(value: unknown, member: string): readonly unknown[] {
  if (!Array.isArray(value)) refuseTransfer("INVALID_MANIFEST", `${member} must be an array.`);
  return value;
}
