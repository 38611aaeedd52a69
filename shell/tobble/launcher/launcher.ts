import {chmod, lstat, mkdir, readFile, stat} from "node:fs/promises";
import {basename, dirname, resolve} from "node:path";
import {errorReason, isErrno} from "#shared/files/errno.ts";
import {processTemporaryPath, replacePrivateFile} from "#shell/files/private-files.ts";
import {absolutePathEntries, entryScriptIn, HOMEBREW_FOLDERS, type TobbleRunner} from "../runner.ts";
import {type LauncherLink, launcherPaths, linkLauncher} from "./launcher-links.ts";
import {LAUNCHER_MARKER, launcherScript} from "./launcher-script.ts";

const EXECUTABLE_MODE = 0o755;

export interface LauncherInstall {
  readonly status: "installed" | "repaired" | "current" | "absent" | "foreign" | "skipped" | "error";
  readonly reason?: string;
  readonly launcher: string;
  readonly links: readonly LauncherLink[];
  readonly warning: string | null;
}

/** Where the running application is installed. */
export interface ApplicationLocation {
  readonly packaged: boolean;
  readonly execPath: string;
  readonly resourcesPath: string;
}

/** "repair" only rewrites a launcher that already exists. */
export type LauncherMode = "install" | "repair";

export interface InstallOptions extends ApplicationLocation {
  readonly home: string;
  readonly mode?: LauncherMode;
  readonly env?: NodeJS.ProcessEnv;
  /** Searched for another program named tobble, after PATH. */
  readonly knownFolders?: readonly string[];
}

/** Writes the `tobble` command and links it into `~/.local/bin`. Never throws. */
export async function installLauncher({
  home,
  packaged,
  execPath,
  resourcesPath,
  mode = "install",
  env = process.env,
  knownFolders = HOMEBREW_FOLDERS,
}: InstallOptions): Promise<LauncherInstall> {
  const {launcher} = launcherPaths(home);
  const unlinked = {launcher, links: [], warning: null};
  const skipped = (reason: string): LauncherInstall => ({...unlinked, status: "skipped", reason});
  if (!packaged) return skipped("development");
  const app = resolve(execPath, "../../..");
  // A disk image or a translocated copy will be gone by the time the launcher runs.
  const isTransient = execPath.startsWith("/Volumes/") || execPath.includes("/AppTranslocation/");
  if (isTransient || !app.endsWith(".app")) return skipped("not-installed");
  const entryScript = await stat(entryScriptIn(resourcesPath)).catch(() => undefined);
  if (!entryScript?.isFile()) return skipped("missing-tobble");

  try {
    const status = await writeLauncher(
      launcher,
      launcherScript({launcher, app, executable: basename(execPath)}),
      mode,
    );
    if (status === "absent") return {...unlinked, status};
    if (status === "foreign") return {...unlinked, status, reason: "foreign-file"};
    return {status, launcher, ...(await linkLauncher(home, [...absolutePathEntries(env), ...knownFolders]))};
  } catch (error) {
    return {...unlinked, status: "error", reason: errorReason(error)};
  }
}

async function writeLauncher(launcher: string, script: string, mode: LauncherMode) {
  const existing = await lstat(launcher).catch((error: unknown) => {
    if (!isErrno(error, "ENOENT")) throw error;
  });
  if (!existing && mode === "repair") return "absent";
  if (existing) {
    const content = existing.isFile() ? await readFile(launcher, "utf8") : "";
    if (!content.split("\n").includes(LAUNCHER_MARKER)) return "foreign";
    if (content === script) {
      if ((existing.mode & 0o777) === EXECUTABLE_MODE) return "current";
      await chmod(launcher, EXECUTABLE_MODE);
      return "repaired";
    }
  }
  await mkdir(dirname(launcher), {recursive: true, mode: EXECUTABLE_MODE});
  await replacePrivateFile(launcher, script, {
    temporaryPath: processTemporaryPath(launcher),
    mode: EXECUTABLE_MODE,
    ignoreUmask: true,
  });
  return "installed";
}

export function launcherReady(install: LauncherInstall | undefined): boolean {
  return install !== undefined && ["installed", "repaired", "current"].includes(install.status);
}

/** Prefers the launcher, and otherwise runs the CLI with the app's own executable in Node mode. */
export function runnerFor({
  install,
  packaged,
  execPath,
  resourcesPath,
  codeFolder,
}: ApplicationLocation & {
  readonly install: LauncherInstall | undefined;
  /** The build output, used in development. */
  readonly codeFolder: string;
}): TobbleRunner {
  if (install && launcherReady(install)) return {file: install.launcher, args: [], env: {}};
  const entryScript = entryScriptIn(packaged ? resourcesPath : codeFolder);
  return {file: execPath, args: [entryScript], env: {ELECTRON_RUN_AS_NODE: "1"}};
}
