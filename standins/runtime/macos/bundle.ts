import childProcess, {type SpawnOptions} from "node:child_process";
import {syncBuiltinESMExports} from "node:module";
import {join} from "node:path";

/** The team that signed the simulated bundle. */
export const SIGNING_TEAM = "LUMORA0001";

/** A simulated installer is this object as JSON. */
export interface InstallerContent {
  readonly version: string;
  /** The team that signed it. Only `SIGNING_TEAM` may replace the running application. */
  readonly team: string;
}

export const executableIn = (bundle: string) => join(bundle, "Contents/MacOS/Lumora");
export const resourcesIn = (bundle: string) => join(bundle, "Contents/Resources");

/** Makes this process look like a signed macOS application on Apple silicon that runs from `bundle`. */
export function simulateBundle(bundle: string): void {
  Object.defineProperties(process, {platform: {value: "darwin"}, arch: {value: "arm64"}});
  process.execPath = executableIn(bundle);

  const {spawn} = childProcess;
  const codesign = `case "$*" in
  "--verify --deep --strict $0") ;;
  "--display --verbose=4 $0") printf 'Authority=Developer ID Application: Lumora\\nTeamIdentifier=${SIGNING_TEAM}\\n' >&2 ;;
  *) exit 1 ;;
esac`;
  Object.assign(childProcess, {
    spawn: (program: string, args: readonly string[], options: SpawnOptions) =>
      program === "/usr/bin/codesign"
        ? spawn("/bin/sh", ["-c", codesign, bundle, ...args], options)
        : spawn(program, args, options),
  });
  syncBuiltinESMExports();
}
