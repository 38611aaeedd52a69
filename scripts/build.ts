import {createHash} from "node:crypto";
import {copyFile, glob, readFile, stat, writeFile} from "node:fs/promises";
import {basename, join} from "node:path";
import {build, type InlineConfig, type Plugin} from "vite";
import {drawArtwork} from "./draw-artwork.ts";
import {replaceFolder} from "./replace-folder.ts";
import {collectPackages, describeLicenses, LICENSES_FILE} from "./third-party-licenses.ts";

const root = join(import.meta.dirname, "..");
const output = join(root, "dist");
const stamp = join(output, "built-from");

/** The folders of the npm packages that were bundled. */
const shellPackages = new Set<string>();
const interfacePackages = new Set<string>();

const CREDENTIAL_HELPER = "shell/github/brokers/git-credential-helper-program.ts";

const ORIGINAL_FS_SHIMS: Readonly<Record<string, string>> = {
  "\0original:node:fs.cjs": `module.exports = require("original-fs");`,
  "\0original:node:fs/promises.cjs": `module.exports = require("original-fs").promises;`,
};

/**
 * Points our own `node:fs` imports at Electron's `original-fs`, in the main process and in worker threads, so that
 * a user's `*.asar` file is read as a file. `shell/files/app-package.ts` is the way to the asar-aware `fs`.
 */
const originalFs: Plugin = {
  name: "original-fs",
  enforce: "pre",
  resolveId(source, importer) {
    if (source === "original-fs") return {id: source, external: true};
    const shim = `\0original:${source}.cjs`;
    return shim in ORIGINAL_FS_SHIMS && !importer?.includes("/node_modules/") ? shim : null;
  },
  load: id => ORIGINAL_FS_SHIMS[id],
};

/** The Vite config that bundles one shell entry for Node, with Electron external. */
export function shellFile(
  entry: string,
  folder: string,
  fileName: string,
  format: "es" | "cjs",
  plugins: readonly Plugin[] = [],
): InlineConfig {
  return {
    root,
    configFile: false,
    logLevel: "warn",
    plugins: [collectPackages(shellPackages), ...plugins],
    ssr: {noExternal: true, external: ["electron"]},
    build: {
      ssr: join(root, entry),
      outDir: folder,
      emptyOutDir: false,
      target: "node24",
      minify: false,
      sourcemap: true,
      rolldownOptions: {
        output: {format, entryFileNames: fileName, codeSplitting: false},
      },
    },
  };
}

const buildForElectron = (entry: string, folder: string, fileName: string) =>
  build(shellFile(entry, folder, fileName, "es", [originalFs]));

/** Packaging must leave this folder outside app.asar, and keep the launcher executable. */
async function buildDictationHelper(folder: string): Promise<void> {
  await build(shellFile("native/dictation/main.ts", folder, "tobble-dictation.mjs", "es"));
  await copyFile(join(root, "native/dictation/tobble-dictation"), join(folder, "tobble-dictation"));
}

const buildShell = () =>
  replaceFolder(join(output, "shell"), async folder => {
    // Each worker thread has its own bundle, which the shell loads from next to main.js.
    const threadPrograms = await Array.fromAsync(glob("shell/**/*-thread-program.ts", {cwd: root}));
    await Promise.all([
      buildForElectron("shell/main.ts", folder, "main.js"),
      ...threadPrograms.map(program => buildForElectron(program, folder, `${basename(program, ".ts")}.js`)),
      // A sandboxed preload script must be a single CommonJS file.
      build(shellFile("shell/bridge/preload.ts", folder, "preload.cjs", "cjs")),
      // Git runs the credential helper in Electron's Node mode, as a separate process.
      build(shellFile(CREDENTIAL_HELPER, folder, `${basename(CREDENTIAL_HELPER, ".ts")}.js`, "es")),
      buildDictationHelper(join(folder, "vendor/dictation")),
      copyFile(join(root, "shell/configuration.json"), join(folder, "configuration.json")),
    ]);
  });

/** The Tobble CLI is one self-contained script, which a packaged app ships outside its archive. */
const buildTobble = () =>
  replaceFolder(join(output, "tobble"), folder =>
    build(shellFile("tobble/bin/tobble.ts", join(folder, "bin"), "tobble.mjs", "es")),
  );

const buildInterface = () =>
  replaceFolder(join(output, "interface"), async folder => {
    await drawArtwork();
    const plugins = [collectPackages(interfacePackages)];
    await build({root, logLevel: "warn", build: {outDir: folder}, plugins, worker: {plugins: () => plugins}});
    await writeFile(join(folder, LICENSES_FILE), await describeLicenses(interfacePackages));
  });

/** A fingerprint of the sources' paths, sizes and modification times. */
async function sourceDigest(): Promise<string> {
  const sources = [
    "{shell,native,shared,src,tobble,assets}/**/*.*",
    "{index.html,vite.config.ts,package.json,package-lock.json,native/dictation/tobble-dictation}",
    "scripts/{build,third-party-licenses}.ts",
  ];
  const exclude = ["**/*.test.{ts,tsx}"];
  const files = (await Array.fromAsync(glob(sources, {cwd: root, exclude}))).sort();
  const digest = createHash("sha256");
  for (const file of files) {
    const {size, mtimeMs} = await stat(join(root, file));
    digest.update(`${file}\0${size}\0${mtimeMs}\0`);
  }
  return digest.digest("hex");
}

/** Skips the build if the sources have not changed. */
export async function buildProgram(): Promise<void> {
  const digest = await sourceDigest();
  if ((await readFile(stamp, "utf8").catch(() => "")) === digest) return;
  const started = performance.now();
  await Promise.all([buildShell(), buildTobble(), buildInterface()]);
  const licenses = await describeLicenses([...shellPackages, ...interfacePackages]);
  await writeFile(join(output, LICENSES_FILE), licenses);
  await writeFile(stamp, digest);
  console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s.`);
}

if (import.meta.main) await buildProgram();
