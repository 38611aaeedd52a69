import {getCACertificates} from "node:tls";
import {replacePrivateFile} from "#shell/files/private-files.ts";

/**
 * Git does not read NODE_EXTRA_CA_CERTS, but must trust the same service as this process. If the variable is set, writes
 * all trusted certificates to `file` and returns that; otherwise Git's own settings apply.
 */
export async function writeTrustedCertificates(file: string): Promise<string | undefined> {
  if (!process.env.NODE_EXTRA_CA_CERTS) return undefined;
  await replacePrivateFile(file, getCACertificates().join("\n"));
  return file;
}
