import {homedir} from "node:os";
import type {App} from "#shell/electron-types.ts";
import type {
  ApplicationLocation,
  LauncherInstall,
  TobbleRunner,
  TobbleServices,
} from "../desktop-services.ts";
import type {ProjectMemory} from "./project-memory.ts";

export interface TobbleWiringOptions {
  readonly services: Pick<TobbleServices, "installLauncher" | "launcherReady" | "runnerFor" | "readRegistry">;
  readonly github: {resumeCredentials(): Promise<unknown>} | undefined;
  readonly memory: Pick<ProjectMemory, "register"> | undefined;
  readonly catchUpSync: () => unknown;
  readonly app: Pick<App, "isPackaged" | "getAppPath">;
  readonly isPrimary: boolean;
  /** The list of connected folders. */
  readonly registryFile: string;
  /** True once a quit was requested, and during an account change. */
  readonly isStopping: () => boolean;
  readonly warn?: (line: string) => void;
}

export type TobbleWiring = ReturnType<typeof createTobbleWiring>;

/** Installs the Tobble launcher, resolves how to run the CLI, and catches up on connected folders. */
export function createTobbleWiring({
  services,
  github,
  memory,
  catchUpSync,
  app,
  isPrimary,
  registryFile,
  isStopping,
  warn = console.warn,
}: TobbleWiringOptions) {
  let launcher: LauncherInstall | null = null;
  const location = (): ApplicationLocation => ({
    packaged: app.isPackaged,
    execPath: process.execPath,
    resourcesPath: process.resourcesPath,
  });

  async function placeLauncher(mode: "install" | "repair"): Promise<void> {
    launcher = await services.installLauncher({...location(), home: homedir(), mode});
    const {status, reason, links, warning} = launcher;
    if (!services.launcherReady(launcher) && status !== "absent")
      warn(
        `tobble launcher: ${status}${reason ? ` (${reason})` : ""}; the tool runs on the application's own runtime instead.`,
      );
    for (const link of links)
      if (link.status === "failed")
        warn(`tobble launcher: could not link ${link.path} (${link.reason ?? "unknown"}).`);
    if (warning) warn(warning);
  }

  return {
    placeLauncher,

    async tobbleRunner({install = false} = {}): Promise<TobbleRunner> {
      if (install && app.isPackaged && isPrimary && !services.launcherReady(launcher))
        await placeLauncher("install");
      return services.runnerFor({...location(), install: launcher, appPath: app.getAppPath()});
    },

    async catchUpTobble(): Promise<void> {
      if (isStopping()) return;
      await github?.resumeCredentials().catch(() => {
        // The next catch-up retries.
      });
      if (isStopping()) return;
      catchUpSync();
      for (const folder of await services.readRegistry(registryFile)) {
        if (isStopping()) return;
        await memory?.register(folder).catch(() => {
          // A folder whose project is gone must not block the others.
        });
      }
    },
  };
}
