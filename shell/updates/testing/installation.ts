/*
 * Sets up a temporary folder and a replaceable fake feed that outlive single launches, so a test
 * can restart the interface updater on what an earlier launch saved. Each launch initializes a new
 * updater on that folder and stops it when the test finishes.
 */
import {readdirSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {onTestFinished} from "vitest";
import type {InterfacePackage} from "#scripts/release/interface-package.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import type {InterfaceUpdateControllerOptions} from "../interface/renderer-updater.ts";
import {installedUpdater, release, serving} from "./releases.ts";

/** One store and one feed, shared by successive launches of the interface updater. */
export function createInstallation() {
  const directory = testFolder();
  const requests: string[] = [];
  let serve = serving(release("1.0.0"));

  const publish = (published: InterfacePackage) => {
    serve = serving(published);
  };

  async function launch(options: Partial<InterfaceUpdateControllerOptions> = {}) {
    // Reads `serve` on each request, so a release published after the launch reaches updaters that
    // are already running.
    const fetch = (url: string) => {
      requests.push(url);
      return serve(url);
    };
    const updater = installedUpdater({directory, fetch, ...options});
    onTestFinished(updater.stop);
    await updater.initialize();

    /** Publishes a version and takes it up to the given step. */
    async function advance(version: string, step: "staged" | "applied" | "accepted"): Promise<void> {
      // The steps build on each other: "staged" only checks, "applied" also applies, and
      // "accepted" also marks the version healthy.
      publish(release(version));
      await updater.check();
      if (step !== "staged") await updater.apply();
      if (step === "accepted") await updater.markHealthy(version);
    }
    return {...updater, advance, activeVersion: () => updater.activeRoot()?.version ?? null};
  }

  return {
    directory,
    requests,
    publish,
    launch,
    folders: () => readdirSync(join(directory, "versions")).sort(),
    saved: () => JSON.parse(readFileSync(join(directory, "state.json"), "utf8")),
  };
}
