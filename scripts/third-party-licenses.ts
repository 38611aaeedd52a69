import {readdir, readFile} from "node:fs/promises";
import {join, resolve} from "node:path";
import type {Plugin} from "vite";

const root = join(import.meta.dirname, "..");

export const LICENSES_FILE = "third-party-licenses.txt";

const LICENSE_FILE = /^(licen[cs]e|copying|notice)([-.].*)?$/i;

/**
 * Copyright notices that these packages omit for the grammars and themes in them. Before adding a language or theme,
 * look it up in the `NOTICE` of the packages `tm-grammars` and `tm-themes`.
 */
const MISSING_NOTICES: Readonly<Record<string, string>> = {
  "@shikijs/langs":
    "Grammars, except YAML's: Copyright (c) 2015 - present Microsoft Corporation, under the same license.",
  "@shikijs/themes": "github-light: Copyright (c) 2020 Primer, under the same license.",
};

/** For packages that only name their license. */
const MIT_TERMS = `Permission is hereby granted, free of charge, to any person obtaining a copy
of this software and associated documentation files (the "Software"), to deal
in the Software without restriction, including without limitation the rights
to use, copy, modify, merge, publish, distribute, sublicense, and/or sell
copies of the Software, and to permit persons to whom the Software is
furnished to do so, subject to the following conditions:

The above copyright notice and this permission notice shall be included in all
copies or substantial portions of the Software.

THE SOFTWARE IS PROVIDED "AS IS", WITHOUT WARRANTY OF ANY KIND, EXPRESS OR
IMPLIED, INCLUDING BUT NOT LIMITED TO THE WARRANTIES OF MERCHANTABILITY,
FITNESS FOR A PARTICULAR PURPOSE AND NONINFRINGEMENT. IN NO EVENT SHALL THE
AUTHORS OR COPYRIGHT HOLDERS BE LIABLE FOR ANY CLAIM, DAMAGES OR OTHER
LIABILITY, WHETHER IN AN ACTION OF CONTRACT, TORT OR OTHERWISE, ARISING FROM,
OUT OF OR IN CONNECTION WITH THE SOFTWARE OR THE USE OR OTHER DEALINGS IN THE
SOFTWARE.`;

/**
 * Adds the folder of each npm package that ends up in the bundle. Vite's `build.license` would miss the workers, and
 * the fonts that style sheets import.
 */
export const collectPackages = (folders: Set<string>): Plugin => ({
  name: "collect-packages",
  generateBundle(_options, bundle) {
    for (const output of Object.values(bundle))
      for (const file of output.type === "chunk" ? output.moduleIds : output.originalFileNames) {
        const folder = /^.*node_modules\/(@[^/]+\/)?[^/]+/.exec(file)?.[0];
        if (folder) folders.add(resolve(root, folder));
      }
  },
});

async function readPackage(folder: string) {
  const {name, version, license, author} = JSON.parse(await readFile(join(folder, "package.json"), "utf8"));
  const files = (await readdir(folder)).filter(file => LICENSE_FILE.test(file)).sort();
  const texts = await Promise.all(files.map(file => readFile(join(folder, file), "utf8")));
  const notice = MISSING_NOTICES[name];
  if (notice) texts.push(notice);
  if (texts.length === 0 && license === "MIT")
    texts.push(`Copyright (c) ${author?.name ?? author}\n\n${MIT_TERMS}`);
  return {title: `${name} ${version} (${license})`, text: texts.map(text => text.trim()).join("\n\n")};
}

/** Lists packages with their licences. Packages with the same text share it. */
export async function describeLicenses(folders: Iterable<string>): Promise<string> {
  const packages = await Promise.all([...new Set(folders)].sort().map(readPackage));
  const sections = [...Map.groupBy(packages, ({text}) => text)].map(
    ([text, sharing]) => `${sharing.map(({title}) => title).join("\n")}\n\n${text}\n`,
  );
  const introduction =
    "This program contains the following packages, each under the license below its name.\n";
  return [introduction, ...sections].join(`\n${"=".repeat(80)}\n\n`);
}
