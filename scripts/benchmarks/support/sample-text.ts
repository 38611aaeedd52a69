import {globSync, readFileSync} from "node:fs";
import {join} from "node:path";

const root = join(import.meta.dirname, "../../..");

/** Realistic text for agents to read and write: part of this repository's source. */
export const sampleText = globSync("shell/{windows,git,account}/**/*.ts", {cwd: root})
  .sort()
  .map(file => readFileSync(join(root, file), "utf8"))
  .join("\n");
