import {readdirSync, readFileSync} from "node:fs";
import {join, relative} from "node:path";

/** The text files of an example folder, as [path, content], sorted by path. */
export function readExampleFiles(name: "pond" | "pond-api"): (readonly [string, string])[] {
  const root = join(import.meta.dirname, name);
  return readdirSync(root, {recursive: true, withFileTypes: true})
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .sort()
    .map(file => [relative(root, file), readFileSync(file, "utf8")]);
}
