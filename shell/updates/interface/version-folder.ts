import {lstat, mkdir} from "node:fs/promises";
import {dirname, join} from "node:path";
import {batches} from "#shared/batches.ts";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {isErrno} from "#shared/files/errno.ts";
import {within} from "#shared/files/plain-files.ts";
import {boundedRead} from "#shell/files/bounded-read.ts";
import {fsyncDirectory, writeNewFile} from "#shell/files/private-files.ts";
import {type PinnedUpdateKey, verifyEnvelope} from "../format/envelope.ts";
import {LIMITS} from "../format/limits.ts";
import {
  applicable,
  type GateOptions,
  type InterfaceUpdateManifest,
  type ManifestFile,
  RECEIPT_NAME,
  validateManifest,
} from "../format/manifest.ts";

/** Verification delays the first window, but running out of descriptors would quarantine a good version. */
const CONCURRENT_READS = 32;

/** Durably writes a version's files, and its envelope as the receipt, into a new folder. */
export async function stage(
  target: string,
  files: ReadonlyMap<string, Uint8Array>,
  envelope: Uint8Array,
): Promise<void> {
  await mkdir(target, {recursive: true, mode: 0o700});
  const folders = new Set([target]);
  for (const [path, bytes] of [...files, [RECEIPT_NAME, envelope] as const]) {
    const destination = join(target, path);
    if (!within(target, destination)) throw new Error("path escapes staging");
    const folder = dirname(destination);
    if (!folders.has(folder)) await mkdir(folder, {recursive: true, mode: 0o755});
    folders.add(folder);
    await writeNewFile(destination, bytes, {mode: 0o644, flush: true});
  }
  for (const folder of folders) await fsyncDirectory(folder);
}

/**
 * - `missing`: the folder is gone.
 * - `dropped`: the manifest is signed but breaks this shell's rules, so it is outdated rather than tampered with.
 * - `incompatible`: the compatibility gate refuses it.
 * - `verification`: anything else.
 */
export type VerificationFailure = "missing" | "dropped" | "incompatible" | "verification";

/** The manifest of a version whose signature and files this process has checked. */
export type VerifiedInterfaceVersion = InterfaceUpdateManifest;

export interface VerifyOptions extends Pick<GateOptions, "appVersion" | "quarantined"> {
  readonly keys: readonly PinnedUpdateKey[];
}

/** Verifies every byte of an installed version against its signed receipt. Never throws. */
export async function verifyInstalled(
  folder: string,
  version: string,
  {keys, ...gate}: VerifyOptions,
): Promise<VerifiedInterfaceVersion | VerificationFailure> {
  try {
    if (!(await lstat(folder)).isDirectory()) return "verification";
  } catch (error) {
    return isErrno(error, "ENOENT") ? "missing" : "verification";
  }
  try {
    const receipt = await boundedRead(join(folder, RECEIPT_NAME), LIMITS.envelope);
    const manifest = tryValidateManifest(verifyEnvelope(receipt, keys).payload);
    if (!manifest) return "dropped";
    if (manifest.version !== version) return "verification";
    if (!applicable(manifest, gate).ok) return "incompatible";
    return (await filesMatch(folder, manifest.files)) ? manifest : "verification";
  } catch {
    return "verification";
  }
}

/** Unlisted files are never served, so they need no check. */
async function filesMatch(folder: string, files: readonly ManifestFile[]): Promise<boolean> {
  const matches = async ({path, size, sha256}: ManifestFile) => {
    const bytes = await boundedRead(join(folder, path), size);
    return bytes.length === size && sha256Hex(bytes) === sha256;
  };
  for (const batch of batches(files, CONCURRENT_READS))
    if ((await Promise.all(batch.map(matches))).includes(false)) return false;
  return true;
}

function tryValidateManifest(payload: Uint8Array): InterfaceUpdateManifest | undefined {
  try {
    return validateManifest(payload, {freshness: false});
  } catch {
    return undefined;
  }
}
