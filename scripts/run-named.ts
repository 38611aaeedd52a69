/**
 * Backs `npm run bench` and `npm run fuzz`: node scripts/run-named.ts <folder> [name [arguments]]
 *
 * Every .ts file directly in the folder is an entry, described by the first sentence of its header comment. Helpers
 * belong in a subfolder.
 */
import {spawnSync} from "node:child_process";
import {readdirSync, readFileSync} from "node:fs";
import {basename, join} from "node:path";
import {buildProgram} from "./build.ts";

const [folderName = "", name, ...args] = process.argv.slice(2);
const folder = join(import.meta.dirname, folderName);
const names = readdirSync(folder)
  .filter(file => file.endsWith(".ts") && !file.endsWith(".test.ts"))
  .map(file => basename(file, ".ts"));

function summaryOf(entry: string): string {
  const header = /^\/\*\*(.*?)\*\//s.exec(readFileSync(join(folder, `${entry}.ts`), "utf8"))?.[1] ?? "";
  const [sentence = ""] = header.replaceAll(/\s*\n\s*\*?\s*/g, " ").split(/(?<=\.)\s/, 1);
  return sentence.trim();
}

function printEntries(): void {
  const width = Math.max(...names.map(entry => entry.length));
  console.log(`Usage: npm run ${process.env.npm_lifecycle_event ?? "<script>"} -- <name> [options]\n`);
  for (const entry of names) console.log(`  ${entry.padEnd(width)}  ${summaryOf(entry)}`);
}

if (name === undefined) printEntries();
else if (names.includes(name)) {
  if (folderName === "benchmarks") await buildProgram();
  const {status} = spawnSync(process.execPath, [join(folder, `${name}.ts`), ...args], {stdio: "inherit"});
  process.exitCode = status ?? 1;
} else {
  console.error(`Unknown name: ${name}\n`);
  printEntries();
  process.exitCode = 1;
}
