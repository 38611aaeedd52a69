import {homedir} from "node:os";
import type {App} from "../electron-types.ts";
import type {DesktopAreas} from "./desktop-areas.ts";
import type {ApplicationPlace, LauncherInstall, TobbleRunner, TobbleServices} from "./desktop-services.ts";

export interface TobbleWiringOptions {
  readonly services: Pick<TobbleServices, "installLauncher" | "launcherReady" | "runnerFor" | "readRegistry">;
  /** Looked into at each use, since some of them start later. */
  readonly areas: Pick<DesktopAreas, "github" | "tobbleSync" | "memory">;
  readonly app: Pick<App, "isPackaged" | "getAppPath">;
  readonly isPrimary: boolean;
  /** The list of connected folders. */
  readonly registryFile: string;
  /** A quit was asked for, or the account is changing. */
  readonly isLeaving: () => boolean;
  readonly warn?: (line: string) => void;
}

export type TobbleWiring = ReturnType<typeof createTobbleWiring>;

/** Puts the Tobble tool in its place, says how to run it, and catches up on connected folders. */
export function createTobbleWiring({
  services,
  areas,
  app,
  isPrimary,
  registryFile,
  isLeaving,
  warn = console.warn,
}: TobbleWiringOptions) {
  let launcher: LauncherInstall | null = null;
  const place = (): ApplicationPlace => ({
    packaged: app.isPackaged,
    execPath: process.execPath,
    resourcesPath: process.resourcesPath,
  });

  async function placeLauncher(mode: "install" | "repair"): Promise<void> {
    launcher = await services.installLauncher({...place(), home: homedir(), mode});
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
      return services.runnerFor({...place(), install: launcher, appPath: app.getAppPath()});
    },

    async catchUpTobble(): Promise<void> {
      if (isLeaving()) return;
      await areas.github?.desktop.resumeCredentials().catch(() => {
        // Git asks again when it needs them.
      });
      if (isLeaving()) return;
      areas.tobbleSync?.catchUp();
      for (const folder of await services.readRegistry(registryFile)) {
        if (isLeaving()) return;
        await areas.memory?.register(folder).catch(() => {
          // One folder that lost its project must not keep the others out.
        });
      }
    },
  };
}
