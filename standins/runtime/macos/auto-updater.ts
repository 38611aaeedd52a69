import {readFileSync, writeFileSync} from "node:fs";
import {join} from "node:path";
import type {App, AutoUpdater, FeedURLOptions} from "electron";
import {textOf} from "#shared/service/fields.ts";
import {createEvent, fakeApi, strictEmitter} from "../fake-api.ts";
import {SIGNING_TEAM} from "./bundle.ts";

/**
 * Electron's `autoUpdater` on macOS, which electron-updater feeds from a loopback proxy. It refuses an installer
 * from another team. Installing changes the application's version and quits; the test relaunches it.
 */
export function createAutoUpdater(app: App, closeWindows: () => void): AutoUpdater {
  const emitter = strictEmitter("autoUpdater", ["update-downloaded"]);
  let feed: FeedURLOptions | undefined;
  let downloadedVersion: string | undefined;

  async function download(): Promise<void> {
    if (!feed) throw new Error("Update URL is not set");
    const release = await (await fetch(feed.url, {headers: feed.headers})).json();
    const installer = await (await fetch(textOf(release, "url") ?? "")).json();
    if (textOf(installer, "team") !== SIGNING_TEAM) throw new Error("Code signature did not pass validation");
    downloadedVersion = textOf(installer, "version");
  }

  function replaceApplication(): void {
    const file = join(app.getAppPath(), "package.json");
    const manifest = JSON.parse(readFileSync(file, "utf8"));
    writeFileSync(file, JSON.stringify({...manifest, version: downloadedVersion}));
  }

  return fakeApi<AutoUpdater>(
    "autoUpdater",
    {
      setFeedURL: options => {
        feed = options;
      },
      checkForUpdates: () => {
        download().then(
          () => emitter.emit("update-downloaded", createEvent()),
          error => emitter.emit("error", error),
        );
      },
      quitAndInstall: () => {
        if (!downloadedVersion) throw new Error("No update available, can't quit and install");
        app.once("quit", replaceApplication);
        // Unlike `app.quit()`, this closes the windows before `before-quit` is emitted.
        app.once("window-all-closed", () => app.quit());
        closeWindows();
      },
    },
    {emitter},
  );
}
