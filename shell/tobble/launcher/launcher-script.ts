import {shellQuote} from "#shared/text/shell-quote.ts";
import {BUNDLE_ID, PRODUCT_NAME} from "#shell/configuration.ts";
import {entryScriptIn} from "../runner.ts";

export const LAUNCHER_MARKER =
  "# lumora-launcher v1: written by the Lumora app, which rewrites this file; edit nothing here.";
export const MISSING_APP = "tobble: Lumora not found. Open Lumora once to repair this command.";

export interface LauncherScriptOptions {
  readonly launcher: string;
  /** The app bundle that is tried first. */
  readonly app: string;
  readonly executable?: string;
  /** The app bundles that are tried next. */
  readonly search?: readonly string[];
  /** The Spotlight query program, the last resort. */
  readonly mdfind?: string;
  readonly bundleId?: string;
}

const word = (value: string) =>
  value.startsWith("~/") ? `"$HOME"/${shellQuote(value.slice(2))}` : shellQuote(value);

/** The sh script that finds the installed app, even after it was moved, and runs the CLI inside it. */
export function launcherScript({
  launcher,
  app,
  executable = PRODUCT_NAME,
  search = ["/Applications/Lumora.app", "~/Applications/Lumora.app"],
  mdfind = "/usr/bin/mdfind",
  bundleId = BUNDLE_ID,
}: LauncherScriptOptions): string {
  const entryScript = entryScriptIn("Contents/Resources");
  return `#!/bin/sh
${LAUNCHER_MARKER}
# Runs the tobble tool inside the Lumora app with the app's own runtime; hooks and agents run it by its full path.
TOBBLE_SELF=${word(launcher)}
export TOBBLE_SELF
unset NODE_OPTIONS
exe=${word(executable)}
usable() { [ -x "$1/Contents/MacOS/$exe" ] && [ -f "$1/${entryScript}" ]; }
app=
for candidate in ${[app, ...search].map(word).join(" ")}; do
  if usable "$candidate"; then app=$candidate; break; fi
done
if [ -z "$app" ] && [ "$1" != hook ] && [ -x ${word(mdfind)} ]; then
  app=$(${word(mdfind)} ${word(`kMDItemCFBundleIdentifier == '${bundleId}'`)} 2>/dev/null | while IFS= read -r candidate; do
    if usable "$candidate"; then printf '%s' "$candidate"; break; fi
  done)
fi
if [ -z "$app" ]; then
  [ "$1" = hook ] && exit 0
  echo ${word(MISSING_APP)} >&2
  exit 127
fi
ELECTRON_RUN_AS_NODE=1 exec "$app/Contents/MacOS/$exe" "$app/${entryScript}" "$@"
`;
}
