import {createPublicKey, hash, type KeyObject, sign} from "node:crypto";
import {readdir, readFile} from "node:fs/promises";
import {join} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";
import {readArchive} from "#shell/updates/format/archive-reader.ts";
import {type ArchiveEntry, writeArchive} from "#shell/updates/format/archive-writer.ts";
import {
  ENVELOPE_FORMAT,
  type InterfaceUpdateEnvelope,
  keyIdFor,
  preparePinnedKeys,
  signatureMessage,
  verifyEnvelope,
} from "#shell/updates/format/envelope.ts";
import {
  BUILT_IN_FOLDERS,
  type InterfaceUpdateManifest,
  MANIFEST_FORMAT,
  RENDERER_BRIDGE,
  validateManifest,
} from "#shell/updates/format/manifest.ts";

/** One interface version, as the feed serves it. */
export interface InterfacePackage {
  readonly manifest: InterfaceUpdateManifest;
  readonly envelope: Buffer;
  readonly archive: Buffer;
}

/** The `rendererUpdateKeys` entry that makes a build trust this signing key. */
export function pinnedKeyOf(privateKey: KeyObject): {readonly id: string; readonly publicKey: string} {
  const der = createPublicKey(privateKey).export({type: "spki", format: "der"});
  return {id: keyIdFor(der), publicKey: der.toString("base64")};
}

/** Signs whatever it is given; `packInterface` is the checked way to make a release. */
export function signManifest(manifest: unknown, privateKey: KeyObject): Buffer {
  const payload = Buffer.from(JSON.stringify(manifest));
  const signature = sign(null, signatureMessage(payload), privateKey).toString("base64");
  const envelope: InterfaceUpdateEnvelope = {
    format: ENVELOPE_FORMAT,
    payload: payload.toString("base64"),
    signatures: [{keyId: pinnedKeyOf(privateKey).id, algorithm: "ed25519", signature}],
  };
  return Buffer.from(`${JSON.stringify(envelope, null, 2)}\n`);
}

export function describeArchive(version: string, archive: Buffer): InterfaceUpdateManifest["archive"] {
  return {
    name: `Lumora-Renderer-${version}-${sha256Hex(archive).slice(0, 8)}.zip`,
    size: archive.length,
    sha512: hash("sha512", archive, "base64"),
  };
}

/** Reads a built interface, without the folders that only the application ships. */
export async function readInterfaceFiles(root: string, prefix = ""): Promise<ArchiveEntry[]> {
  const files: ArchiveEntry[] = [];
  for (const entry of await readdir(join(root, prefix), {withFileTypes: true})) {
    const path = prefix + entry.name;
    if (BUILT_IN_FOLDERS.includes(path)) continue;
    if (entry.isDirectory()) files.push(...(await readInterfaceFiles(root, `${path}/`)));
    else files.push({path, data: await readFile(join(root, path))});
  }
  return files;
}

export interface PackOptions {
  readonly files: readonly ArchiveEntry[];
  readonly version: string;
  readonly minShellVersion: string;
  readonly privateKey: KeyObject;
}

/** Packs and signs an interface. Throws unless the shell's own readers accept the result. */
export function packInterface({files, version, minShellVersion, privateKey}: PackOptions): InterfacePackage {
  const archive = writeArchive(files);
  const draft: InterfaceUpdateManifest = {
    format: MANIFEST_FORMAT,
    channel: "beta",
    version,
    minShellVersion,
    bridge: RENDERER_BRIDGE,
    publishedAt: new Date().toISOString(),
    archive: describeArchive(version, archive),
    files: files.map(({path, data}) => ({path, size: data.length, sha256: sha256Hex(data)})),
  };
  const envelope = signManifest(draft, privateKey);
  const {payload} = verifyEnvelope(envelope, preparePinnedKeys([pinnedKeyOf(privateKey)]));
  const manifest = validateManifest(payload);
  // Can fail by chance, if file data near the end of the archive contains the end record's signature.
  readArchive(archive, manifest);
  return {manifest, envelope, archive};
}
