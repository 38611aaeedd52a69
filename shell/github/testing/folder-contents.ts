import {lstatSync, readdirSync, readFileSync} from "node:fs";
import {join, relative} from "node:path";
import {sha256Hex} from "#shared/bytes/digests.ts";

/** What publishing may write: the marker of a plain folder, and a checkout's configuration with its lock. */
const WRITABLE = new Set([".git", ".git/config", ".git/config.lock"]);

/** The mode and digest of every other file in a project, including Git's objects, refs and index. */
export function protectedContents(folder: string): Record<string, string> {
  const files = readdirSync(folder, {recursive: true, withFileTypes: true})
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => !WRITABLE.has(relative(folder, file)));
  return Object.fromEntries(
    files.map(file => [relative(folder, file), `${lstatSync(file).mode} ${sha256Hex(readFileSync(file))}`]),
  );
}
