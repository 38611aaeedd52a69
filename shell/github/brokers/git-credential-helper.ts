import {lstat} from "node:fs/promises";
import {createConnection} from "node:net";
import {dirname} from "node:path";
import type {Readable} from "node:stream";
import {parseGitCredential, relayUrl} from "../relay.ts";
import {CredentialsUnavailableError} from "./broker-error.ts";
import {
  type GitCredentialRequest,
  helperConfigSchema,
  IDLE_TIMEOUT_MS,
  MAX_MESSAGE_LENGTH,
} from "./git-credential-protocol.ts";
import {isPrivate, readPrivateJSON} from "./private-records.ts";

const MAX_INPUT_LENGTH = 8192;
const DESCRIPTION_KEYS = new Set(["protocol", "host", "path", "username", "password"]);

/**
 * Asks the broker for a credential, provided that Git's description in `input` names exactly the relay URL of the
 * configured repository. Throws otherwise.
 */
export async function resolveCredentials(
  configPath: string,
  input: Readable,
): Promise<{readonly username: string; readonly password: string}> {
  const description = parseDescription(await readText(input, MAX_INPUT_LENGTH));
  const {serverOrigin, repositoryId, binding, socketPath} = helperConfigSchema.parse(
    await readPrivateJSON(configPath),
  );
  const relay = new URL(relayUrl(serverOrigin, repositoryId));
  const isForRelay =
    description.get("protocol") === relay.protocol.slice(0, -1) &&
    description.get("host") === relay.host &&
    description.get("path") === relay.pathname.slice(1);
  // Reading the configuration has established that its folder is private.
  if (!isForRelay || dirname(socketPath) !== dirname(configPath)) throw new CredentialsUnavailableError();

  const response = await askBroker(socketPath, {serverOrigin, repositoryId, binding});
  const credential = parseGitCredential(response, Date.now());
  if (!credential) throw new CredentialsUnavailableError();
  return {username: "lumora", password: credential.token};
}

/** Parses the `key=value` lines of git-credential(1). */
function parseDescription(text: string): ReadonlyMap<string, string> {
  const description = new Map<string, string>();
  for (const line of text.split("\n")) {
    if (line === "") continue;
    const separator = line.indexOf("=");
    const key = line.slice(0, separator);
    if (separator < 1 || description.has(key)) throw new CredentialsUnavailableError();
    if (DESCRIPTION_KEYS.has(key)) description.set(key, line.slice(separator + 1));
  }
  return description;
}

async function askBroker(socketPath: string, request: GitCredentialRequest): Promise<unknown> {
  const status = await lstat(socketPath);
  if (!status.isSocket() || !isPrivate(status)) throw new CredentialsUnavailableError();
  const connection = createConnection(socketPath);
  connection.setTimeout(IDLE_TIMEOUT_MS, () => connection.destroy(new CredentialsUnavailableError()));
  connection.write(`${JSON.stringify(request)}\n`);
  return JSON.parse(await readText(connection, MAX_MESSAGE_LENGTH));
}

async function readText(stream: Readable, maxLength: number): Promise<string> {
  let text = "";
  for await (const chunk of stream.setEncoding("utf8")) {
    text += chunk;
    if (text.length > maxLength) throw new CredentialsUnavailableError();
  }
  return text;
}
