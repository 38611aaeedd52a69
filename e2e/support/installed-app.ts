import {execFile} from "node:child_process";
import {generateKeyPairSync} from "node:crypto";
import {cp, mkdir, readdir, readFile, symlink, writeFile} from "node:fs/promises";
import {dirname, join} from "node:path";
import {promisify} from "node:util";
import type {Page} from "playwright-core";
import {expect, onTestFinished} from "vitest";
import application from "#package.json" with {type: "json"};
import {pinnedKeyOf} from "#scripts/release/interface-package.ts";
import configuration from "#shell/configuration.json" with {type: "json"};
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {desktopExecutable} from "#standins/runtime/executable.ts";
import {executableIn, resourcesIn} from "#standins/runtime/macos/bundle.ts";
import {accounts} from "#standins/service/accounts/accounts.ts";
import {rooms} from "#standins/service/projects/rooms.ts";
import type {ServiceOptions} from "#standins/service/service.ts";
import {startUpdateFeed} from "#standins/update-feed/update-feed.ts";
import {type Desktop, launchDesktopFor, signInDesktop} from "./desktop.ts";
import {serviceEnvironment, startService} from "./service.ts";
import {composerField, waitUntilLive} from "./studio.ts";

const ROOT = join(import.meta.dirname, "../..");
const BUILT_INTERFACE = join(ROOT, "dist/interface");
const EMAIL = "ada@lumora.test";

/** Installs the build as a signed macOS application, with its own service, update feed and signing key. */
export async function installApp(options?: ServiceOptions) {
  const service = await startService(options);
  const feed = await startUpdateFeed(service.certificate());
  onTestFinished(feed.stop);
  const {privateKey} = generateKeyPairSync("ed25519");

  const home = testFolder();
  const macBundle = join(home, "Applications/Lumora.app");
  const program = join(resourcesIn(macBundle), "app");
  const settings = {...configuration, updateUrl: feed.url, rendererUpdateKeys: [pinnedKeyOf(privateKey)]};
  await cp(join(ROOT, "dist/shell"), join(program, "dist/shell"), {recursive: true});
  await cp(join(ROOT, "dist/tobble"), join(resourcesIn(macBundle), "tobble"), {recursive: true});
  await symlink(BUILT_INTERFACE, join(program, "dist/interface"));
  await writeFile(join(program, "dist/shell/configuration.json"), JSON.stringify(settings));
  await writeFile(join(program, "package.json"), JSON.stringify(application));
  await writeFile(join(resourcesIn(macBundle), "app-update.yml"), "updaterCacheDirName: lumora-updater\n");
  await mkdir(dirname(executableIn(macBundle)));
  await symlink(desktopExecutable(process.execPath), executableIn(macBundle));

  const launch = (env?: Readonly<Record<string, string>>) =>
    launchDesktopFor(service, {
      program,
      home,
      macBundle,
      isPackaged: true,
      env: {...serviceEnvironment(service), ...env},
    });

  return {
    service,
    home,
    feed,
    launch,
    versionFolder: (version: string) => join(home, ".config/Orbelle/renderer/versions", version),
    record: async () => JSON.parse(await readFile(join(home, ".config/Orbelle/renderer/state.json"), "utf8")),

    /** Publishes the built interface through the release script and returns the archive's name. */
    async publishInterface(version: string, entryScript?: string): Promise<string> {
      const [from, out] = [testFolder(), testFolder()];
      await cp(join(BUILT_INTERFACE, "assets"), join(from, "assets"), {recursive: true});
      const html = await readFile(join(BUILT_INTERFACE, "index.html"), "utf8");
      await writeFile(join(from, "index.html"), html.replace("<html", `<html data-update="${version}"`));
      if (entryScript)
        await writeFile(
          join(from, /<script type="module"[^>]* src="([^"]+)"/.exec(html)?.[1] ?? ""),
          entryScript,
        );
      const key = privateKey.export({type: "pkcs8", format: "pem"}).toString();
      await promisify(execFile)(
        process.execPath,
        [join(ROOT, "scripts/pack-interface.ts"), "--version", version, "--from", from, "--out", out],
        {env: {...process.env, LUMORA_UPDATE_KEY: key}},
      );
      const names = await readdir(out);
      for (const name of names) feed.put(name, await readFile(join(out, name)));
      return names.find(name => name.endsWith(".zip")) ?? "";
    },

    /** Signs in and opens two projects, each in its own window and with an unsent draft. */
    async launchWithDrafts() {
      const user = accounts(service.core).userFor(EMAIL, "Ada");
      const first = rooms(service.core).create(user, "Tide tables");
      const second = rooms(service.core).create(user, "Pond notes");
      const desktop = await launch();
      const page = await signInDesktop(service, desktop, EMAIL);
      await page.getByRole("button", {name: first.name}).first().click();
      await waitUntilLive(page);
      await page.evaluate(`orbelle.openProjectWindow(${JSON.stringify(second.id)})`);
      const windows = {desktop, projects: [first.id, second.id]};
      for (const id of windows.projects) {
        const opened = await projectWindow(desktop, id);
        await waitUntilLive(opened);
        await composerField(opened).fill(draftFor(id));
      }
      return windows;
    },
  };
}

/** Checks for updates until one ends in this status. The first may join a check that was already running. */
export const checkUntil = (
  page: Page,
  updater: "checkForUpdates" | "checkForRendererUpdates",
  status: string,
) => expect.poll(() => page.evaluate(`orbelle.${updater}()`)).toMatchObject({status});

export const draftFor = (projectId: string) => `An unsent draft in ${projectId}`;

export const projectWindow = (desktop: Desktop, projectId: string): Promise<Page> =>
  desktop.window(({address}) => address.includes(projectId));

/** Waits until the window shows this interface version; null is the built-in one. */
export const waitForInterface = (page: Page, version: string | null): Promise<void> =>
  page
    .locator(version ? `html[data-update="${version}"] #root > *` : "html:not([data-update]) #root > *")
    .first()
    .waitFor();
