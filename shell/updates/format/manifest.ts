import {isSha256} from "#shared/bytes/digests.ts";
import {matches} from "#shared/service/fields.ts";
import {LIMITS} from "./limits.ts";
import {exactKeys, isCount, isList, isSafeInteger, isSha512Base64, parseJson} from "./values.ts";
import {isNewer, isVersion} from "./versions.ts";

export const MANIFEST_FORMAT = "lumora-renderer-manifest/1";
/** The version of the IPC bridge. Bump it when an interface and a shell of different builds can no longer talk. */
export const RENDERER_BRIDGE = 1;
/** The name under which an installed version keeps its envelope. */
export const RECEIPT_NAME = "manifest.yml";
/** These folders are always served from the built-in interface. */
export const BUILT_IN_FOLDERS: readonly string[] = ["avatars", "projects"];

export interface ManifestFile {
  readonly path: string;
  readonly size: number;
  readonly sha256: string;
}

export interface InterfaceUpdateManifest {
  readonly format: typeof MANIFEST_FORMAT;
  readonly channel: "beta";
  readonly version: string;
  /** The lowest application version that may run this interface. */
  readonly minShellVersion: string;
  readonly bridge: number;
  readonly publishedAt: string;
  readonly archive: {readonly name: string; readonly size: number; readonly sha512: string};
  readonly files: readonly ManifestFile[];
}

const MANIFEST_KEYS = [
  "format",
  "channel",
  "version",
  "minShellVersion",
  "bridge",
  "publishedAt",
  "archive",
  "files",
] as const;
const UTC_TIME = /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(?:\.\d{1,3})?Z$/;
const ARCHIVE_NAME = /^Lumora-Renderer-(.+)-[0-9a-f]{8}\.zip$/;
const PATH_SEGMENT = /^[A-Za-z0-9][\w.-]{0,120}$/;

const invalid = (reason: string) => new Error(`Invalid renderer manifest: ${reason}`);

/** Whether a manifest may list this path. An accepted path cannot leave the folder it is joined to. */
export function validatePath(path: unknown): path is string {
  if (typeof path !== "string" || path.length > LIMITS.pathLength || path === RECEIPT_NAME) return false;
  const segments = path.split("/");
  return (
    segments.length <= LIMITS.segments &&
    !BUILT_IN_FOLDERS.includes(segments[0] ?? "") &&
    segments.every(segment => PATH_SEGMENT.test(segment))
  );
}

export interface ManifestOptions {
  readonly now?: () => number;
  /** Rejects a manifest from the future. Off for installed versions, which must survive a clock set back. */
  readonly freshness?: boolean;
}

/** Parses a manifest. Call it only on a payload that `verifyEnvelope` returned. */
export function validateManifest(
  payload: Uint8Array,
  {now = Date.now, freshness = true}: ManifestOptions = {},
): InterfaceUpdateManifest {
  if (!isCount(payload.length, LIMITS.payload)) throw invalid("size");
  const raw = parseJson(payload);
  if (raw === undefined) throw invalid("json");
  if (!exactKeys(raw, MANIFEST_KEYS)) throw invalid("fields");
  const {format, channel, version, minShellVersion, bridge, publishedAt} = raw;
  if (format !== MANIFEST_FORMAT) throw invalid("format");
  if (channel !== "beta") throw invalid("channel");
  if (!isVersion(version) || !isVersion(minShellVersion)) throw invalid("version");
  if (!isSafeInteger(bridge)) throw invalid("bridge");
  if (!isUtcTime(publishedAt) || (freshness && Date.parse(publishedAt) > now() + LIMITS.publishAhead))
    throw invalid("publishedAt");
  const archive = validateArchive(raw.archive, version);
  const files = validateFiles(raw.files);
  return {format, channel, version, minShellVersion, bridge, publishedAt, archive, files};
}

/** `Date` rolls 30 February over into March, so the parsed time must print as it was written. */
const isUtcTime = (text: unknown): text is string =>
  matches(text, UTC_TIME) && new Date(text).toJSON()?.slice(0, 19) === text.slice(0, 19);

function validateArchive(archive: unknown, version: string): InterfaceUpdateManifest["archive"] {
  if (!exactKeys(archive, ["name", "size", "sha512"])) throw invalid("archive");
  const {name, size, sha512} = archive;
  if (typeof name !== "string" || ARCHIVE_NAME.exec(name)?.[1] !== version) throw invalid("archive name");
  if (!isCount(size, LIMITS.archive)) throw invalid("archive size");
  if (!isSha512Base64(sha512)) throw invalid("archive digest");
  return {name, size, sha512};
}

function validateFiles(list: unknown): readonly ManifestFile[] {
  if (!isList(list, LIMITS.files)) throw invalid("file count");
  // macOS ignores case in file names. Paths are ASCII, so Unicode normalisation cannot make two equal.
  const folded = new Set<string>();
  const files = list.map(file => {
    if (!exactKeys(file, ["path", "size", "sha256"])) throw invalid("file fields");
    const {path, size, sha256} = file;
    if (!validatePath(path)) throw invalid("file path");
    if (!isCount(size, LIMITS.file)) throw invalid("file size");
    if (!isSha256(sha256)) throw invalid("file digest");
    if (folded.has(path.toLowerCase())) throw invalid("duplicate path");
    folded.add(path.toLowerCase());
    return {path, size, sha256};
  });
  if (!files.some(({path}) => path === "index.html")) throw invalid("index.html");
  if (files.reduce((total, {size}) => total + size, 0) > LIMITS.total) throw invalid("total size");
  return files;
}

export interface GateOptions {
  readonly appVersion: string;
  /** The version that the manifest's must exceed. */
  readonly lastAccepted?: string;
  /** Keyed by version. */
  readonly quarantined?: Readonly<Record<string, unknown>>;
  readonly bridge?: number;
}

type GateReason =
  | "channel"
  | "not-newer"
  | "not-newer-than-accepted"
  | "quarantined"
  | "bridge"
  | "shell-too-old"
  | "invalid-version";

export type GateAnswer =
  {readonly ok: true; readonly reason: null} | {readonly ok: false; readonly reason: GateReason};

/** Decides whether this application may run the manifest's interface. */
export function applicable(
  manifest: Pick<InterfaceUpdateManifest, "version" | "minShellVersion" | "bridge"> & {
    readonly channel: string;
  },
  {appVersion, lastAccepted, quarantined = {}, bridge = RENDERER_BRIDGE}: GateOptions,
): GateAnswer {
  const refuse = (reason: GateReason): GateAnswer => ({ok: false, reason});
  const {version} = manifest;
  if (manifest.channel !== "beta") return refuse("channel");
  try {
    if (!isNewer(version, appVersion)) return refuse("not-newer");
    if (lastAccepted && !isNewer(version, lastAccepted)) return refuse("not-newer-than-accepted");
    if (Object.hasOwn(quarantined, version)) return refuse("quarantined");
    if (manifest.bridge !== bridge) return refuse("bridge");
    if (isNewer(manifest.minShellVersion, appVersion)) return refuse("shell-too-old");
    return {ok: true, reason: null};
  } catch {
    return refuse("invalid-version");
  }
}
