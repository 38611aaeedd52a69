import {fieldOf, matches} from "#shared/service/fields.ts";
import {isCount, isList, isSha512Base64} from "../format/values.ts";
import {VERSION_PATTERN} from "../format/versions.ts";

const MAX_ARTIFACTS = 8;
const MAX_ARTIFACT_BYTES = 2 ** 31;

/** A bare name, so that the feed cannot point the download at another host or folder. */
const isSafeName = (name: unknown): name is string =>
  matches(name, /^[A-Za-z0-9][\w. -]*\.(?:zip|dmg)$/) && !name.includes("..");

/** Validates the feed's update information before anything is downloaded. */
export function validateUpdateInfo(info: unknown): {readonly version: string} {
  const version = fieldOf(info, "version");
  if (!matches(version, VERSION_PATTERN)) throw new Error("Invalid beta update version");
  const files = fieldOf(info, "files");
  if (!isList(files, MAX_ARTIFACTS)) throw new Error("Invalid update file list");
  const names = files.map(file => {
    const url = fieldOf(file, "url");
    const hasSize = isCount(fieldOf(file, "size"), MAX_ARTIFACT_BYTES);
    if (!isSafeName(url) || !isSha512Base64(fieldOf(file, "sha512")) || !hasSize)
      throw new Error("Invalid update artifact");
    return url;
  });
  const path = fieldOf(info, "path");
  if (!names.some(name => name.endsWith(".zip")) || (path !== undefined && !isSafeName(path)))
    throw new Error("Missing or invalid macOS update archive");
  return {version};
}
