import {chmodSync, mkdirSync, readFileSync, renameSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import {shellQuote} from "#shared/text/shell-quote.ts";
import {CERTIFICATE_VARIABLE, PROGRAM_VARIABLE} from "./settings.ts";

const folder = join(import.meta.dirname, "../../.cache/desktop-runtime");

const preload = (name: string) => shellQuote(join(import.meta.dirname, name));

/**
 * Writes the launcher script that replaces the Electron binary, and returns its path. `process.execPath`
 * points at it, so the shell can relaunch itself or run a script with ELECTRON_RUN_AS_NODE.
 */
export function desktopExecutable(node: string): string {
  const script = `#!/bin/sh
[ -n "$${CERTIFICATE_VARIABLE}" ] && export NODE_EXTRA_CA_CERTS="$${CERTIFICATE_VARIABLE}"
[ -n "$ELECTRON_RUN_AS_NODE" ] && exec ${shellQuote(node)} --import ${preload("node-mode.ts")} "$@"
[ -n "$${PROGRAM_VARIABLE}" ] && set -- "$${PROGRAM_VARIABLE}" "$@"
exec 3</dev/null # On Linux, Chromium uses this descriptor itself.
exec ${shellQuote(node)} --import ${preload("register.ts")} "$@"
`;
  const path = join(folder, "lumora");
  try {
    if (readFileSync(path, "utf8") === script) return path;
  } catch {
    // The script does not exist yet.
  }
  mkdirSync(folder, {recursive: true});
  const temporary = `${path}.${process.pid}`;
  writeFileSync(temporary, script);
  chmodSync(temporary, 0o755);
  renameSync(temporary, path);
  return path;
}
