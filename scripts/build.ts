import {copyFile, mkdir, rm} from "node:fs/promises";
import {join} from "node:path";
import {build, type InlineConfig} from "vite";

const root = join(import.meta.dirname, "..");

/** One file of the shell, bundled for Node with the desktop runtime left outside. */
function shellFile(entry: string, fileName: string, format: "es" | "cjs"): InlineConfig {
  return {
    root,
    configFile: false,
    logLevel: "warn",
    ssr: {noExternal: true, external: ["electron"]},
    build: {
      ssr: join(root, entry),
      outDir: join(root, "dist/shell"),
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

export async function buildShell(): Promise<void> {
  const output = join(root, "dist/shell");
  await rm(output, {recursive: true, force: true});
  await mkdir(output, {recursive: true});
  await Promise.all([
    build(shellFile("shell/main.ts", "main.js", "es")),
    // A sandboxed page's script is one CommonJS file and cannot load others.
    build(shellFile("shell/bridge/preload.ts", "preload.cjs", "cjs")),
    copyFile(join(root, "shell/configuration.json"), join(output, "configuration.json")),
  ]);
}

export async function buildInterface(): Promise<void> {
  await build({root, logLevel: "warn"});
}

if (import.meta.main) {
  const started = performance.now();
  await Promise.all([buildShell(), buildInterface()]);
  console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s.`);
}
