/**
 * Rules that identify credential files by name, or by name and first bytes. The exporter withholds matching files
 * and the verifier rejects them, so both must use this list.
 */
export const CREDENTIAL_RULES = [
  "env-file",
  "auth-json",
  "pem",
  "key",
  "p12",
  "ssh-private-key",
  "git-credentials",
  "pypirc",
  "netrc",
  "pgpass",
  "aws-credentials",
  "docker-config",
  "kube-config",
  "service-account",
  "credentials-json",
] as const;

export type CredentialRule = (typeof CREDENTIAL_RULES)[number];

/** How many leading bytes are needed to recognise an SSH private key. */
export const CREDENTIAL_PROBE_BYTES = 64;

const BASE_NAMES: ReadonlyMap<string, CredentialRule> = new Map([
  ["auth.json", "auth-json"],
  [".git-credentials", "git-credentials"],
  [".pypirc", "pypirc"],
  [".netrc", "netrc"],
  ["_netrc", "netrc"],
  [".pgpass", "pgpass"],
  ["pgpass.conf", "pgpass"],
  [".credentials.json", "credentials-json"],
]);

const NAMES_IN_FOLDERS: ReadonlyMap<string, CredentialRule> = new Map([
  [".aws/credentials", "aws-credentials"],
  [".docker/config.json", "docker-config"],
  [".kube/config", "kube-config"],
]);

const EXTENSIONS: ReadonlyMap<string, CredentialRule> = new Map([
  [".pem", "pem"],
  [".key", "key"],
  [".ppk", "key"],
  [".p12", "p12"],
  [".pfx", "p12"],
]);

/** A path segment that starts with ".env", except ".env.example". */
const ENV_SEGMENT = /(?:^|\/)\.env(?!\.example(?:\/|$))/;
const SERVICE_ACCOUNT_NAME = /^service[-_]account(?:[-_][^.]*)?\.json$/;
const SSH_KEY_NAME = /^id_[A-Za-z0-9_-]+(?:\.[A-Za-z0-9_-]+)*$/;
const HYPHEN = 0x2d;
const PRIVATE_KEY_BOUNDARY = /^-----BEGIN [A-Z0-9 ]*PRIVATE KEY-----/;

/**
 * The rule that a path matches by name alone. "probe-ssh-key" means undecided: the name looks like an SSH key, and
 * the first bytes must be checked.
 */
export function credentialRuleByName(path: string): CredentialRule | "probe-ssh-key" | undefined {
  const lower = path.toLowerCase();
  if (ENV_SEGMENT.test(lower)) return "env-file";
  const folder = lower.lastIndexOf("/");
  const name = lower.slice(folder + 1);
  const dot = name.lastIndexOf(".");
  const rule =
    BASE_NAMES.get(name) ??
    NAMES_IN_FOLDERS.get(lower.slice(lower.lastIndexOf("/", folder - 1) + 1)) ??
    (dot >= 0 ? EXTENSIONS.get(name.slice(dot)) : undefined);
  if (rule !== undefined) return rule;
  if (SERVICE_ACCOUNT_NAME.test(name)) return "service-account";
  const written = path.slice(path.lastIndexOf("/") + 1);
  return SSH_KEY_NAME.test(written) && !name.endsWith(".pub") ? "probe-ssh-key" : undefined;
}

/** Whether the contents start with a PEM private key header, encrypted or not. */
export function isPrivateKeyHead(head: ArrayBufferView): boolean {
  // Any other value would read as empty and let a key through.
  if (!ArrayBuffer.isView(head)) throw new TypeError("The head of a file must be a view of its bytes.");
  const length = Math.min(head.byteLength, CREDENTIAL_PROBE_BYTES);
  const bytes = new Uint8Array(head.buffer, head.byteOffset, length);
  // Fast path: the first byte rules out most files.
  return bytes[0] === HYPHEN && PRIVATE_KEY_BOUNDARY.test(String.fromCharCode(...bytes));
}

/** The rule that a file matches, checking its first bytes if the name requires it. */
export function credentialRule(path: string, head?: ArrayBufferView): CredentialRule | undefined {
  const rule = credentialRuleByName(path);
  if (rule !== "probe-ssh-key") return rule;
  return head !== undefined && isPrivateKeyHead(head) ? "ssh-private-key" : undefined;
}
