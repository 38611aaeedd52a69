import {readFileSync} from "node:fs";
import {glob} from "node:fs/promises";
import {dirname, join} from "node:path";
import {expect, test} from "vitest";

const root = join(import.meta.dirname, "..");
const read = (file: string) => readFileSync(join(root, file), "utf8");

/** The specifiers of static and dynamic imports, re-exports and workers. */
const SPECIFIER = /(?:\bfrom|\bimport|\bURL\()\s*\(?"([.#][^"?]+)/g;

/** The line of each folder in the list in ARCHITECTURE.md. */
function readOrder(): Map<string, number> {
  const list = /^### The order of features$.*?^```$(.*?)^```$/ms.exec(read("ARCHITECTURE.md"))?.[1];
  if (!list) throw new Error("ARCHITECTURE.md has no list of features.");
  return new Map(
    list.split("\n").flatMap((line, index) => line.split("  ").map(name => [name, index] as const)),
  );
}

test("features import each other only in the documented order", async () => {
  const order = readOrder();
  /** The closest listed folder. */
  const featureOf = (path: string): string =>
    order.has(path) || !path.includes("/") ? path : featureOf(dirname(path));
  const lineOf = (path: string) => order.get(featureOf(path)) ?? Number.POSITIVE_INFINITY;

  const violations: string[] = [];
  for await (const file of glob("{src,shell,shared}/**/*.{ts,tsx}", {cwd: root})) {
    if (/\.test\.tsx?$|\/testing\//.test(file)) continue;
    for (const [, specifier = ""] of read(file).matchAll(SPECIFIER)) {
      const target = specifier.startsWith("#") ? specifier.slice(1) : join(dirname(file), specifier);
      if (featureOf(target) !== featureOf(file) && lineOf(target) <= lineOf(file))
        violations.push(`${file} imports ${target}`);
    }
  }
  expect(violations).toEqual([]);
});
