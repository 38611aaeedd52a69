import type {Schedule} from "#shared/schedule.ts";
import {scheduleUnref} from "#shared/schedule-unref.ts";
import {isLoopbackHost} from "../configuration.ts";
import type {Dialog, Shell} from "../electron-types.ts";
import type {AppWindows} from "./app-windows.ts";
import {registerExternalLinks} from "./external-links.ts";
import type {ActiveInterfaceRoot} from "./interface/interface-files.ts";
import {probeMainFrame} from "./main-frame-probe.ts";
import {ABORTED_LOAD, type PlatformWindow} from "./platform-window.ts";
import type {WindowRecord} from "./records.ts";

/** Receives the evidence on whether an interface update works. */
export interface InterfaceHealth {
  /** Starts the health check of the lead window's document; returns a function that cancels it. */
  armHealthWindow(options: {readonly isLoading: boolean}): () => void;
  markFailed(version: string, reason: string): Promise<unknown>;
}

export interface WindowWiringOptions {
  readonly windows: Pick<AppWindows, "lead" | "restore" | "unresponsive" | "responsive">;
  /** `interface` is null until Electron is ready. */
  readonly updaters: {readonly interface: InterfaceHealth | null};
  readonly pinnedRoot: () => Pick<ActiveInterfaceRoot, "version"> | null;
  readonly shell: Pick<Shell, "openExternal">;
  readonly dialog: Pick<Dialog, "showErrorBox">;
  readonly catchUpTobble: () => void;
  readonly developmentUrl: string | null;
  readonly schedule?: Schedule;
}

/** Blocks navigation away from the interface and reports renderer failures to the interface updater. */
export function createWindowWiring({
  windows,
  updaters,
  pinnedRoot,
  shell,
  dialog,
  catchUpTobble,
  developmentUrl,
  schedule = scheduleUnref,
}: WindowWiringOptions) {
  /** The window in which a new interface version is health-checked. */
  let healthWindow: {readonly record: WindowRecord; readonly disarm: (() => void) | undefined} | undefined;
  let hangReported = false;

  function reportRendererFailure(reason: string): void {
    const version = pinnedRoot()?.version;
    if (!updaters.interface || version === undefined) return;
    if (reason === "unresponsive") {
      // The window and its `WebContents` both emit the same hang.
      if (hangReported) return;
      hangReported = true;
    }
    updaters.interface.markFailed(version, reason).catch(() => {
      // The version stays active; its next failure is reported again.
    });
  }

  function checkHealth(record: WindowRecord, isLoading: boolean): void {
    healthWindow = {record, disarm: updaters.interface?.armHealthWindow({isLoading})};
  }

  return {
    reportRendererFailure,

    wireWindow(window: PlatformWindow, record: WindowRecord): void {
      const {contents} = record;

      registerExternalLinks(
        contents,
        url => shell.openExternal(url),
        () =>
          dialog.showErrorBox("Could not open link", "Try copying the link and opening it in your browser."),
      );
      contents.on("will-navigate", event => event.preventDefault());
      contents.on("will-attach-webview", event => event.preventDefault());

      // A document whose script never returns does not finish loading.
      contents.on("did-navigate", () => {
        if (windows.lead() === record) checkHealth(record, true);
      });
      contents.on("did-finish-load", () => {
        hangReported = false;
        // The user may have focused another window meanwhile.
        if (windows.lead() === record || healthWindow?.record === record) checkHealth(record, false);
      });
      contents.on("did-fail-load", (_event, code, _description, _url, isMainFrame) => {
        const aborted = code === ABORTED_LOAD;
        if (isMainFrame && !aborted) reportRendererFailure(`did-fail-load:${code}`);
      });
      contents.on("render-process-gone", (_event, {reason}) => {
        if (!record.terminated && reason !== "clean-exit" && reason !== "killed")
          reportRendererFailure(`render-process-gone:${reason || "unknown"}`);
      });

      // Electron does not say which frame hung or recovered, and a looping preview leaves the interface usable.
      const probe = async () => {
        const {document} = record;
        const isCurrent = () => record.document === document && !record.gone && !window.isDestroyed();
        await probeMainFrame(contents, schedule, () => {
          if (!isCurrent()) return;
          reportRendererFailure("unresponsive");
          windows.unresponsive(contents);
        });
        if (!isCurrent()) return;
        hangReported = false;
        windows.responsive(contents);
      };
      for (const event of ["unresponsive", "responsive"] as const) {
        window.on(event, probe);
        contents.on(event, probe);
      }

      window.on("focus", catchUpTobble);
      window.on("closed", () => {
        if (healthWindow?.record !== record) return;
        healthWindow.disarm?.();
        healthWindow = undefined;
        // Users close a blank window, and the others may have loaded already.
        const next = windows.lead();
        if (next && !next.gone) checkHealth(next, !next.loaded);
      });
    },

    /** Restores the windows of the previous run. */
    async createWindow(): Promise<void> {
      if (developmentUrl && !isLoopbackHost(URL.parse(developmentUrl)?.hostname ?? ""))
        throw new Error("Development UI must be local");
      await windows.restore();
    },

    /** Runs the interface updater's probe. */
    async evaluateInPage(script: string): Promise<unknown> {
      if (!healthWindow || healthWindow.record.window.isDestroyed()) throw new Error("No window");
      return healthWindow.record.contents.mainFrame.executeJavaScript(script);
    },
  };
}

export type WindowWiring = ReturnType<typeof createWindowWiring>;
