import {
  CREDENTIAL_PROBE_BYTES,
  credentialRuleByName,
  isPrivateKeyHead,
} from "#shared/complete-copy/credential-rules.ts";
import {type Git, RAW_CHANGE} from "./git.ts";

const DELETED = /^0+$/;

/** Lists the credential files that any commit of HEAD adds or changes, unless the origin already has that commit. */
export async function unpushedCredentials(git: Git, originCommits: Iterable<string>): Promise<string[]> {
  if (!(await git.commitOf("HEAD"))) return [];
  const format = ["--root", "-c", "--raw", "--no-renames", "--no-relative", "--no-abbrev", "-z", "--format="];
  const log = await git.output(
    ["log", ...format, "--ignore-missing", "--stdin", "HEAD", "--not", "--remotes=origin", "--"],
    {input: Array.from(originCommits, commit => `^${commit}\n`).join("")},
  );
  const found = new Set<string>();
  for (const [, blob = "", path = ""] of log.matchAll(RAW_CHANGE)) {
    const rule = credentialRuleByName(path);
    if (!rule || DELETED.test(blob) || found.has(path)) continue;
    if (rule !== "probe-ssh-key" || (await isPrivateKey(git, blob))) found.add(path);
  }
  return [...found].sort();
}

async function isPrivateKey(git: Git, blob: string): Promise<boolean> {
  const head = {maxBytes: CREDENTIAL_PROBE_BYTES, truncate: true};
  return isPrivateKeyHead((await git.run(["cat-file", "blob", blob], {stdout: head})).stdout);
}
