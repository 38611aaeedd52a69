import fs from "node:fs";
import {registerHooks, syncBuiltinESMExports} from "node:module";
import {join, sep} from "node:path";
import {pathToFileURL} from "node:url";
import workerThreads from "node:worker_threads";
import {PROGRAM_VARIABLE} from "./settings.ts";

/**
 * Preloaded in the main thread and in every worker. Reproduces the two ways in which asar support breaks file access
 * in Electron: `fs` does not read a `*.asar` file as a file, and `original-fs` cannot see inside a packaged app.
 */

const READS = ["access", "stat", "lstat", "readFile", "readdir", "realpath"];

/** Returns wrappers for the named functions of `module` that first run `check` on the path argument. */
function guard(module: object, names: string[], check: (path: string) => void, isAsync: boolean): object {
  const guarded = names.map(name => {
    const original = Reflect.get(module, name);
    const call = (...args: unknown[]) => {
      check(String(args[0]));
      return original(...args);
    };
    return [name, Object.assign(isAsync ? async (...args: unknown[]) => call(...args) : call, original)];
  });
  return Object.fromEntries(guarded);
}

const SYNC_READS = READS.map(name => `${name}Sync`);
const guardSync = (check: (path: string) => void) => guard(fs, SYNC_READS, check, false);
const guardPromises = (check: (path: string) => void) => guard(fs.promises, [...READS, "open"], check, true);

const packagedProgram = process.env[PROGRAM_VARIABLE];
function rejectPackagedFile(path: string): void {
  if (packagedProgram && path.startsWith(join(packagedProgram, "dist") + sep))
    throw Object.assign(new Error(`ENOTDIR: ${path} is inside app.asar`), {code: "ENOTDIR"});
}

const ARCHIVE_NAME = /\.asar(?=\/|$)/gi;
const {statSync} = fs;
/** Electron opens anything of that name as an archive unless it is a folder, even if it does not exist. */
function rejectArchive(path: string): void {
  if (process.noAsar) return;
  for (const {index, 0: extension} of path.matchAll(ARCHIVE_NAME)) {
    const archive = path.slice(0, index + extension.length);
    if (!statSync(archive, {throwIfNoEntry: false})?.isDirectory())
      throw new Error(`Invalid package ${archive}`);
  }
}

const originalFs = {
  ...fs,
  ...guardSync(rejectPackagedFile),
  promises: {...fs.promises, ...guardPromises(rejectPackagedFile)},
};
Reflect.set(globalThis, Symbol.for("original-fs"), originalFs);
const originalFsUrl = pathToFileURL(join(import.meta.dirname, "original-fs.cjs")).href;
registerHooks({
  resolve: (specifier, context, nextResolve) =>
    specifier === "original-fs" ? {url: originalFsUrl, shortCircuit: true} : nextResolve(specifier, context),
});

Object.assign(fs, guardSync(rejectArchive));
Object.assign(fs.promises, guardPromises(rejectArchive));

workerThreads.Worker = class extends workerThreads.Worker {
  constructor(program: string | URL, options: workerThreads.WorkerOptions = {}) {
    super(program, {...options, execArgv: [...(options.execArgv ?? []), "--import", import.meta.url]});
  }
};
syncBuiltinESMExports();
