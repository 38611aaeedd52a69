import {spawnSync} from "node:child_process";
import {chmodSync, existsSync, lstatSync, readFileSync, readlinkSync, renameSync, rmSync} from "node:fs";
import {join} from "node:path";
import {expect, onTestFinished, test} from "vitest";
import {writeTestFiles} from "#shell/git/testing/repositories.ts";
import {installedApp} from "../testing/installed-app.ts";
import {type InstallOptions, installLauncher} from "./launcher.ts";
import {LAUNCHER_MARKER, launcherScript, MISSING_APP} from "./launcher-script.ts";

function setUp(name?: string) {
  const app = installedApp(name);
  return {
    ...app,
    install: (options: Partial<InstallOptions> = {}) =>
      installLauncher({...app, env: {}, knownFolders: [], ...options}),
    run: (...args: string[]) =>
      spawnSync(app.launcher, args, {env: {HOME: app.home, NODE_OPTIONS: "--inspect"}, encoding: "utf8"}),
  };
}

const entryScript = (app: string) => `${app}/Contents/Resources/tobble/bin/tobble.mjs`;

test("installs a launcher that runs the CLI inside the app, whatever its path contains", async () => {
  const {app, home, launcher, install, run} = setUp("Ada's $(apps)/Lumora.app");
  const umask = process.umask(0o077);
  onTestFinished(() => void process.umask(umask));
  expect(await install({mode: "repair"})).toMatchObject({status: "absent", links: []});
  expect(await install()).toMatchObject({
    status: "installed",
    links: [{status: "linked"}, {status: "linked"}],
    warning: null,
  });
  expect(readlinkSync(join(home, ".local/bin/lumora"))).toBe(launcher);
  expect(run("connect", "a b").stdout.split("\n")).toEqual([
    launcher,
    "1",
    "",
    entryScript(app),
    "connect",
    "a b",
    "",
  ]);

  expect(await install()).toMatchObject({
    status: "current",
    links: [{status: "ours"}, {status: "ours"}],
    warning: null,
  });
  chmodSync(launcher, 0o644);
  expect((await install({mode: "repair"})).status).toBe("repaired");
  const moved = installedApp("Moved.app", home);
  expect((await install({...moved, mode: "repair"})).status).toBe("installed");
  expect(run().stdout).toContain(entryScript(moved.app));
});

test("the launcher searches for a moved app, and only a hook succeeds without one", async () => {
  const {app, home, launcher, run} = setUp();
  const [found, mdfind] = [join(home, "Else where.app"), join(home, "mdfind")];
  writeTestFiles("/", {
    [launcher]: {
      executable: launcherScript({launcher, app, search: ["~/Second.app"], mdfind, bundleId: "a.b"}),
    },
    [mdfind]: {
      executable: `#!/bin/sh\n[ "$1" = "kMDItemCFBundleIdentifier == 'a.b'" ] && echo /stale.app && echo "${found}"`,
    },
  });
  renameSync(app, join(home, "Second.app"));
  expect(run("hook").stdout).toContain("Second.app");
  renameSync(join(home, "Second.app"), found);
  expect(run("refresh").stdout).toContain(entryScript(found));
  expect(run("hook")).toMatchObject({status: 0, stdout: "", stderr: ""});
  rmSync(found, {recursive: true});
  expect(run("refresh")).toMatchObject({status: 127, stderr: `${MISSING_APP}\n`});
});

test.for([
  [{packaged: false}, "development"],
  [{execPath: "/Volumes/Lumora/Lumora.app/Contents/MacOS/Lumora"}, "not-installed"],
  [{execPath: "/private/AppTranslocation/1/Lumora.app/Contents/MacOS/Lumora"}, "not-installed"],
  [{execPath: "/opt/lumora/bin/lumora"}, "not-installed"],
  [{resourcesPath: "/nowhere"}, "missing-tobble"],
] as const)("writes nothing for %j", async ([options, reason]) => {
  const {home, install} = setUp();
  expect(await install(options)).toMatchObject({status: "skipped", reason});
  expect(existsSync(join(home, ".local"))).toBe(false);
});

test("never changes the user's own file or symlink at the launcher's path", async () => {
  const {home, launcher, install} = setUp();
  writeTestFiles(home, {marked: `${LAUNCHER_MARKER}\n`});
  for (const file of ["#!/bin/sh\necho mine\n", {link: join(home, "marked")}]) {
    writeTestFiles("/", {[launcher]: file});
    const state = () => [lstatSync(launcher).ino, lstatSync(launcher).mode, readFileSync(launcher, "utf8")];
    const before = state();
    for (const mode of ["install", "repair"] as const)
      expect(await install({mode})).toMatchObject({status: "foreign", reason: "foreign-file", links: []});
    expect(state()).toEqual(before);
  }
});

test("does not shadow or replace another program named tobble", async () => {
  const {home, launcher, install} = setUp();
  writeTestFiles(home, {"other/tobble": {executable: ""}});
  expect(await install({env: {PATH: `relative:${home}/other`}})).toMatchObject({
    links: [{status: "skipped"}, {status: "linked"}],
    warning: `Warning: ${home}/other/tobble is another program's tobble. Run Lumora's tobble as lumora, or as ${launcher}.`,
  });
  writeTestFiles(home, {".local/bin/tobble": "mine", ".local/bin/lumora": {link: "broken"}});
  expect(await install()).toMatchObject({
    links: [{status: "taken"}, {status: "taken"}],
    warning: `Warning: ${home}/.local/bin/tobble is another program's tobble. Run Lumora's tobble as ${launcher}.`,
  });
});

test("reports failures in its result", async () => {
  const {home, install} = setUp();
  writeTestFiles(home, {".local/share": ""});
  expect(await install()).toMatchObject({status: "error", reason: "ENOTDIR"});
  writeTestFiles(home, {".local/share": null, ".local/bin": ""});
  expect(await install()).toMatchObject({
    status: "installed",
    links: [{status: "failed"}, {status: "failed"}],
  });
});
