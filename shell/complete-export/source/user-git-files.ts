import {stat} from "node:fs/promises";
import {devNull, homedir} from "node:os";
import {join, resolve} from "node:path";
import {decodeUtf8} from "../export-errors.ts";
import {GitFailure, metadataGit, userGit} from "../export-git.ts";
import type {ExportSession, ExportSource} from "../export-records.ts";

/**
 * An export runs Git without the global configuration, so the user's ignore and attributes files are resolved
 * here, with Git's precedence, and passed to the commands that need them.
 */

/**
 * Resolves `core.excludesFile`. `option` overrides the user's global file; null disables the setting
 * altogether.
 */
export async function resolveExcludesFile(
  session: ExportSession,
  source: ExportSource,
  option: string | null | undefined,
): Promise<string> {
  if (option === null) return devNull;
  const own = await repositorySetting(session, source, "core.excludesFile");
  if (own !== undefined) return own;
  if (option !== undefined) return option;
  for (const scope of ["--global", "--system"]) {
    const value = await userSetting(session, ["config", scope, "--path", "--get", "core.excludesFile"]);
    if (value !== undefined) return expand(value, session.probe);
  }
  return await defaultFile("ignore");
}

/**
 * Resolves `core.attributesFile`. `option` overrides the user's global file; null keeps only the repository's
 * setting.
 */
export async function resolveAttributesFile(
  session: ExportSession,
  source: ExportSource,
  option: string | null | undefined,
): Promise<string> {
  if (source.kind === "folder") return devNull;
  const own = await repositorySetting(session, source, "core.attributesFile");
  if (own !== undefined) return own;
  if (option !== undefined) return option ?? devNull;
  for (const scope of ["--global", "--system"]) {
    // Run inside the repository, so that conditional includes (`includeIf`) apply.
    const command = ["-C", source.toplevel, "config", scope, "--includes", "--path", "--get"];
    const value = await userSetting(session, [...command, "core.attributesFile"]);
    if (value !== undefined) return expand(value, source.toplevel);
  }
  return await defaultFile("attributes");
}

async function repositorySetting(
  session: ExportSession,
  source: ExportSource,
  key: string,
): Promise<string | undefined> {
  if (source.kind === "folder") return undefined;
  const {stdout} = await metadataGit(session, ["-C", source.toplevel, "config", "--get", key], {
    ok: [0, 1],
    failure: "REPOSITORY_DAMAGED",
  });
  const value = settingValue(stdout);
  return value === undefined ? undefined : expand(value, source.toplevel);
}

async function userSetting(session: ExportSession, command: readonly string[]): Promise<string | undefined> {
  try {
    return settingValue((await userGit(session, command, {ok: [0, 1]})).stdout);
  } catch (error) {
    // A broken configuration file would fail the user's own Git too; fall through to the next scope.
    if (error instanceof GitFailure) return undefined;
    throw error;
  }
}

function settingValue(stdout: Buffer): string | undefined {
  return decodeUtf8(stdout).replace(/\n$/, "") || undefined;
}

function expand(value: string, base: string): string {
  return value.startsWith("~/") ? join(homedir(), value.slice(2)) : resolve(base, value);
}

async function defaultFile(name: string): Promise<string> {
  const file = join(process.env.XDG_CONFIG_HOME || join(homedir(), ".config"), "git", name);
  const isFile = await stat(file).then(
    status => status.isFile(),
    () => false,
  );
  return isFile ? file : devNull;
}
