/*
 * Makes signed interface releases in memory, a fake feed that serves them and an updater that
 * accepts them. `release` packs the files and signs with `SIGNING_KEY` by default, `serving`
 * answers requests for the envelope and archive, and `installedUpdater` pins the matching key.
 */
import {generateKeyPairSync} from "node:crypto";
import {
  describeArchive,
  type InterfacePackage,
  packInterface,
  pinnedKeyOf,
  signManifest,
} from "#scripts/release/interface-package.ts";
import type {ArchiveEntry} from "../format/archive-writer.ts";
import {ENVELOPE_NAME} from "../format/envelope.ts";
import {createRendererUpdater, type InterfaceUpdateControllerOptions} from "../interface/renderer-updater.ts";

export const APP_VERSION = "1.0.0";
export const FEED_URL = "https://feed.test/updates/";

export const newSigningKey = () => generateKeyPairSync("ed25519").privateKey;
export const SIGNING_KEY = newSigningKey();

/**
 * The version is written into each file, so the contents of two releases differ and a test can
 * tell which one is in use.
 */
export const filesOf = (version: string): ArchiveEntry[] => [
  {path: "index.html", data: Buffer.from(`<title>${version}</title><div id="root"></div>`)},
  {path: "assets/main.js", data: Buffer.from(`console.log("${version}");\n`.repeat(20))},
  {path: "assets/logo.png", data: Buffer.from(`a picture of ${version}`)},
];

/**
 * Passing another key gives a release that doesn't match the key pinned by `installedUpdater`.
 */
export const release = (version: string, privateKey = SIGNING_KEY): InterfacePackage =>
  packInterface({files: filesOf(version), version, minShellVersion: APP_VERSION, privateKey});

/** A validly signed release with changes that the release script would refuse. */
export function resigned(
  version: string,
  changes: object,
  archive = release(version).archive,
): InterfacePackage {
  // `changes` is spread last, so it can override even the archive description. Signing comes
  // afterwards, so the signature covers the altered manifest.
  const manifest = {...release(version).manifest, archive: describeArchive(version, archive), ...changes};
  return {manifest, archive, envelope: signManifest(manifest, SIGNING_KEY)};
}

/** A `fetch` that serves one release. */
export const serving =
  ({manifest, envelope, archive}: InterfacePackage) =>
  async (url: string): Promise<Response> => {
    if (url === FEED_URL + ENVELOPE_NAME) return new Response(envelope);
    return url === FEED_URL + manifest.archive.name
      ? new Response(archive)
      : new Response(null, {status: 404});
  };

/** The interface updater of an installed macOS build that trusts `SIGNING_KEY`. */
export const installedUpdater = (
  options: Partial<InterfaceUpdateControllerOptions> & Pick<InterfaceUpdateControllerOptions, "directory">,
) =>
  createRendererUpdater({
    app: {getVersion: () => APP_VERSION, isPackaged: true},
    platform: "darwin",
    feedUrl: FEED_URL,
    keys: [pinnedKeyOf(SIGNING_KEY)],
    // Requests fail unless the caller passes its own `fetch`, which the later spread puts in place
    // of this one.
    fetch: () => Promise.reject(new Error("Offline")),
    evaluateInPage: async () => true,
    ...options,
  });
