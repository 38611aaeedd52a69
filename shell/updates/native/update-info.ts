import {fieldOf, matches} from "#shared/service/fields.ts";
import {isCount, isList, isSha512Base64} from "../format/values.ts";
import {VERSION_PATTERN} from "../format/versions.ts";

const MAX_ARTIFACTS = 8;
const MAX_ARTIFACT_BYTES = 2 ** 31;

/** A bare name, so that the feed cannot point the download at another host or folder. */
const isSafeName = (name: unknown): name is string =>
  matches(name, /^[A-Za-z0-9][\w. -]*\.(?:zip|dmg)$/) && !name.includes("..");

/** The feed's description of an update, as electron-updater reports it. */
export interface NativeUpdateInfo {
  readonly version: string;
  readonly files: readonly {readonly url: string; readonly sha512: string; readonly size: number}[];
  readonly path?: string;
}

/** Validates the feed's update information before anything is downloaded. */
export function validateUpdateInfo(info: unknown): NativeUpdateInfo {
  const version = fieldOf(info, "version");
  if (!matches(version, VERSION_PATTERN)) throw new Error("Invalid beta update version");
  const listed = fieldOf(info, "files");
  if (!isList(listed, MAX_ARTIFACTS)) throw new Error("Invalid update file list");
  const files = listed.map(file => {
    const [url, sha512, size] = ["url", "sha512", "size"].map(name => fieldOf(file, name));
    if (!isSafeName(url) || !isSha512Base64(sha512) || !isCount(size, MAX_ARTIFACT_BYTES))
      throw new Error("Invalid update artifact");
    return {url, sha512, size};
  });
  const path = fieldOf(info, "path");
  if (!files.some(({url}) => url.endsWith(".zip")) || (path !== undefined && !isSafeName(path)))
    throw new Error("Missing or invalid macOS update archive");
  return {version, files, path};
}
