/**
 * Electron's asar-aware `fs`, for reading files that ship inside the application package (app.asar) and nothing else.
 *
 * It treats every `*.asar` file as a directory, which is wrong for users' files. The build therefore points all
 * other `node:fs` imports at Electron's `original-fs`, which cannot see inside the package.
 */
export const packageFs = process.getBuiltinModule("node:fs");
