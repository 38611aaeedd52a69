import {readdir} from "node:fs/promises";
import {join} from "node:path";
import {type ConfigurationRecord, configurationSchema, readRecord} from "./creation-records.ts";
import type {GitRunner} from "./git-runner.ts";

export type Settings = readonly (readonly [key: string, ...values: string[]])[];

/** Sends requests for the origin to the relay, with credentials from the broker. */
export const relaySettings = ({origin, url, helperCommand}: ConfigurationRecord): Settings => [
  [`url.${url}.insteadOf`, origin],
  ["credential.useHttpPath", "true"],
  // The empty value clears inherited helpers, which would otherwise store the token.
  [`credential.${url}.helper`, "", helperCommand],
];

/** Returns what was installed in every checkout that was published. */
export async function readInstalled(controlRoot: string): Promise<readonly ConfigurationRecord[]> {
  // Nothing was published if there is no such folder.
  const names = await readdir(controlRoot).catch(() => []);
  const records = await Promise.all(
    names
      .filter(name => name.startsWith("creation-"))
      // One damaged record must not affect the other checkouts.
      .map(name =>
        readRecord(join(controlRoot, name, "configuration.json"), configurationSchema).catch(() => undefined),
      ),
  );
  return records.filter(record => record !== undefined);
}

/**
 * Whether a configuration file has keys that match the pattern, apart from installed relay settings. Those of any checkout
 * count, because people rename, copy and restore folders.
 */
export async function hasForeignSettings(
  git: GitRunner,
  {
    controlRoot,
    file,
    pattern,
  }: {readonly controlRoot: string; readonly file: string; readonly pattern: string},
): Promise<boolean> {
  const lines = (await git.configMatching(file, pattern)).split("\n").filter(Boolean);
  if (lines.length === 0) return false;
  const installed = (await readInstalled(controlRoot)).flatMap(relaySettings);
  // Git prints keys in lower case, except for the URL in them. Relay URLs have no capitals.
  const own = installed.flatMap(([key, ...values]) => values.map(value => `${key.toLowerCase()} ${value}`));
  return !lines.every(line => own.includes(line));
}
