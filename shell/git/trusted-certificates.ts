import {readFile} from "node:fs/promises";
import {resolve} from "node:path";
import {getCACertificates} from "node:tls";
import {runProcess} from "#shared/processes/run-process.ts";
import {replacePrivateFile} from "#shell/files/private-files.ts";
import {GITHUB_HOSTS} from "./github-remote.ts";
import {userEnvironment} from "./sealed-git.ts";

const QUERY_TIMEOUT_MS = 15_000;

/**
 * Git does not read NODE_EXTRA_CA_CERTS, but must trust the same service as this process. If the variable is set, writes
 * all trusted certificates to `file` and returns that; otherwise Git's own settings apply. The file replaces those
 * settings, so it includes what the checkout's `http.sslCAInfo` trusts for GitHub.
 */
export async function writeTrustedCertificates(file: string, checkout?: string): Promise<string | undefined> {
  if (!process.env.NODE_EXTRA_CA_CERTS) return undefined;
  const configured = checkout === undefined ? "" : await configuredCertificates(checkout);
  await replacePrivateFile(file, [...getCACertificates(), configured].join("\n"));
  return file;
}

async function configuredCertificates(checkout: string): Promise<string> {
  const query = ["--type=path", "--get-urlmatch", "http.sslCAInfo", `https://${GITHUB_HOSTS.web}/`];
  const {code, stdout} = await runProcess("git", ["config", ...query], {
    cwd: checkout,
    env: userEnvironment(),
    timeoutMs: QUERY_TIMEOUT_MS,
    stdout: {},
  });
  if (code !== 0) return "";
  // Without the file, the other certificates may still be enough.
  return await readFile(resolve(checkout, stdout.toString().replace(/\n$/, "")), "utf8").catch(() => "");
}
