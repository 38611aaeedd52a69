import {access, constants, lstat, mkdir, readlink, realpath, stat, symlink} from "node:fs/promises";
import {dirname, join, resolve} from "node:path";
import {errorReason, isErrno} from "#shared/files/errno.ts";

export interface LauncherLink {
  readonly path: string;
  /** "linked": created now; "ours": already there; "taken": something else is there; "skipped": not allowed. */
  readonly status: "linked" | "ours" | "taken" | "skipped" | "failed";
  readonly reason?: string;
}

export function launcherPaths(home: string) {
  const folder = join(home, ".local/share/lumora/bin");
  const links = [join(home, ".local/bin/tobble"), join(home, ".local/bin/lumora")] as const;
  return {folder, launcher: join(folder, "tobble"), links};
}

/** Makes the launcher callable by name, without replacing or shadowing another program in `searchFolders`. */
export async function linkLauncher(home: string, searchFolders: readonly string[]) {
  const {
    launcher,
    links: [commandPath, productPath],
  } = launcherPaths(home);
  const foreign = await findForeignTobble(launcher, [...searchFolders, dirname(commandPath)]);
  const command = await placeLink(commandPath, launcher, foreign === undefined);
  const product = await placeLink(productPath, launcher, true);

  const shadow = foreign ?? (command.status === "taken" ? commandPath : undefined);
  const byName = product.status === "linked" || product.status === "ours" ? "as lumora, or " : "";
  const warning = shadow
    ? `Warning: ${shadow} is another program's tobble. Run Lumora's tobble ${byName}as ${launcher}.`
    : null;
  return {links: [command, product], warning};
}

async function findForeignTobble(launcher: string, folders: readonly string[]): Promise<string | undefined> {
  const own = await realpath(launcher);
  for (const folder of new Set(folders)) {
    const program = join(folder, "tobble");
    try {
      await access(program, constants.X_OK);
      if ((await stat(program)).isFile() && (await realpath(program)) !== own) return program;
    } catch {
      // This folder has no such program.
    }
  }
  return undefined;
}

async function placeLink(path: string, launcher: string, allowed: boolean): Promise<LauncherLink> {
  try {
    const existing = await inspectLink(path, launcher);
    if (existing || !allowed) return {path, status: existing ?? "skipped"};
    await mkdir(dirname(path), {recursive: true, mode: 0o755});
    await symlink(launcher, path);
    return {path, status: "linked"};
  } catch (error) {
    // Another launch may have created the link in the meantime.
    const status = isErrno(error, "EEXIST") && (await inspectLink(path, launcher).catch(() => undefined));
    return status ? {path, status} : {path, status: "failed", reason: errorReason(error)};
  }
}

async function inspectLink(path: string, launcher: string): Promise<"ours" | "taken" | undefined> {
  const status = await lstat(path).catch(() => undefined);
  if (!status) return undefined;
  return status.isSymbolicLink() && resolve(dirname(path), await readlink(path)) === launcher
    ? "ours"
    : "taken";
}
