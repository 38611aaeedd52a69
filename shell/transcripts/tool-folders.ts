import {realpath} from "node:fs/promises";
import {homedir} from "node:os";
import {join, resolve} from "node:path";

/** Where the local agents keep their files, if not where they do by themselves. An empty value counts as none. */
export interface ToolFolderOptions {
  readonly homeDirectory?: string;
  readonly codexHome?: string;
  readonly claudeConfigDir?: string;
}

/** A session's id as both tools write it, in letters of either case. */
export const UUID = /^[\da-f]{8}-[\da-f]{4}-[\da-f]{4}-[\da-f]{4}-[\da-f]{12}$/i;

/** The session ids that the service's transcripts accept. */
export const SESSION_ID = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/;

const WHOLE_NAME_LENGTH = 200;

/** The folder of Codex, as its options and the environment name it. */
export function codexFolder({codexHome, homeDirectory}: ToolFolderOptions = {}): string {
  return codexHome || process.env.CODEX_HOME || join(homeDirectory || homedir(), ".codex");
}

/** The configuration folder of Claude Code, as its options and the environment name it. */
export function claudeFolder({claudeConfigDir, homeDirectory}: ToolFolderOptions = {}): string {
  return claudeConfigDir || process.env.CLAUDE_CONFIG_DIR || join(homeDirectory || homedir(), ".claude");
}

/** The folder of Codex with every link resolved. */
export function codexRoot(options?: ToolFolderOptions): Promise<string> {
  return canonicalDirectory(resolve(codexFolder(options)));
}

/** The folder with every link resolved; unchanged when that cannot be done. */
export function canonicalDirectory(folder: string): Promise<string> {
  return realpath(folder).catch(() => folder);
}

/**
 * Whether Claude Code keeps the sessions of a checkout in a folder of this name. Long names end in a suffix that
 * cannot be worked out, so another checkout's folder may match as well: its sessions name their own folder.
 */
export function isSessionFolderOf(checkout: string, name: string): boolean {
  const encoded = checkout.replace(/[^A-Za-z0-9]/g, "-");
  if (encoded.length <= WHOLE_NAME_LENGTH) return name === encoded;
  return name.startsWith(`${encoded.slice(0, WHOLE_NAME_LENGTH)}-`);
}
