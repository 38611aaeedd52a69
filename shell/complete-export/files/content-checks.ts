import {CREDENTIAL_PROBE_BYTES, isPrivateKeyHead} from "#shared/complete-copy/credential-rules.ts";
import type {FileMode} from "#shared/complete-copy/manifest-records.ts";
import {isLfsPointer} from "#shell/git/metadata-reads.ts";
import type {HeadFindings} from "../export-records.ts";

const POINTER_BYTES = 1024;
const ATTRIBUTES_BYTES = 1024 * 1024;
/** Larger files are not searched for credentials. */
const CONTENT_CHECK_BYTES = 64 * 1024;

const REGISTRY_CONFIG_NAMES = [".npmrc", ".yarnrc.yml"];
const REGISTRY_AUTH_KEY =
  /(?:^|[:\s'"{,])(?:_authToken|_auth|_password|npmAuthToken|npmAuthIdent)['"]?[ \t]*[=:](.*)$/;
const ENVIRONMENT_REFERENCE = /^\$\{[A-Za-z_][A-Za-z0-9_]*\}$/;
const SERVICE_ACCOUNT_TYPE = /"type"\s*:\s*"service_account"/;
const SERVICE_ACCOUNT_KEY = /"private_key"\s*:/;

/** A `.gitattributes` line that enables Git LFS. */
export const LFS_FILTER = /(?:^|\s)filter=lfs(?:\s|$)/m;

export const baseName = (path: string) => path.slice(path.lastIndexOf("/") + 1);

/**
 * How many leading bytes the content checks need: all of a small file, otherwise enough to detect a private
 * key.
 */
export function keepBytes(path: string, size: number): number {
  const fullReadLimit =
    baseName(path) === ".gitattributes"
      ? ATTRIBUTES_BYTES
      : contentCheckKind(path) === undefined
        ? POINTER_BYTES
        : CONTENT_CHECK_BYTES;
  return size <= fullReadLimit ? size : CREDENTIAL_PROBE_BYTES;
}

/** `head` must be the first `keepBytes` bytes of the file. */
export function headFindings(path: string, mode: FileMode, size: number, head: Buffer): HeadFindings {
  const attributes = baseName(path) === ".gitattributes" && size <= ATTRIBUTES_BYTES;
  const lfs =
    mode !== "120000" &&
    ((size <= POINTER_BYTES && isLfsPointer(head)) || (attributes && LFS_FILTER.test(head.toString("utf8"))));
  return {privateKey: isPrivateKeyHead(head), lfs};
}

type ContentCheckKind = "registry" | "service-account";

function contentCheckKind(path: string): ContentCheckKind | undefined {
  const name = baseName(path);
  if (REGISTRY_CONFIG_NAMES.includes(name)) return "registry";
  return name.toLowerCase().endsWith(".json") ? "service-account" : undefined;
}

/** Whether a file's full content includes a package registry token or a service account key. */
export function credentialContent(path: string, size: number, bytes: Buffer): boolean {
  const kind = contentCheckKind(path);
  if (kind === undefined || size > CONTENT_CHECK_BYTES) return false;
  const text = bytes.toString("utf8");
  if (kind === "service-account") return SERVICE_ACCOUNT_TYPE.test(text) && SERVICE_ACCOUNT_KEY.test(text);
  return text.split(/\r\n|\r|\n/).some(line => {
    const setting = line.trim();
    if (setting === "" || setting.startsWith("#") || setting.startsWith(";")) return false;
    const value = REGISTRY_AUTH_KEY.exec(setting)?.[1];
    if (value === undefined) return false;
    const bare = value
      .trim()
      .replace(/^(['"])(.*)\1$/, "$2")
      .trim();
    // An environment variable reference is not itself a secret.
    return bare !== "" && !ENVIRONMENT_REFERENCE.test(bare);
  });
}

export function credentialByContent(record: {
  readonly privateKey: boolean;
  readonly credentialContent: boolean;
}): boolean {
  return record.privateKey || record.credentialContent;
}
