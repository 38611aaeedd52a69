import {existsSync, globSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {expect, test} from "vitest";
import application from "#package.json" with {type: "json"};

const root = join(import.meta.dirname, "..");
const read = (file: string) => readFileSync(join(root, file), "utf8");

const dependencies = Object.keys(application.dependencies).map(name => `node_modules/${name}`);

/** The packages in the source maps, which only the main process and the programs it starts have. */
const inSourceMaps = () =>
  globSync("dist/{shell,tobble}/**/*.map", {cwd: root})
    .flatMap((file): string[] => JSON.parse(read(file)).sources)
    .flatMap(source => /node_modules\/(.*\/node_modules\/)?(@[^/]+\/)?[^/]+/.exec(source)?.[0] ?? []);

test.each([
  // Only the main process uses electron-updater.
  ["interface", "dist/interface", () => dependencies.filter(folder => !folder.endsWith("/electron-updater"))],
  ["application", "dist", () => [...dependencies, ...new Set(inSourceMaps())]],
])("the %s contains the licence of every package and font in it", (_name, folder, packages) => {
  const sections = read(`${folder}/third-party-licenses.txt`).split(/^={80}$/m);
  const missing = packages().filter(path => {
    const {name, version} = JSON.parse(read(`${path}/package.json`));
    const section = sections.find(text => text.includes(`\n${name} ${version} `)) ?? "";
    const license = `${path}/LICENSE`;
    const text = existsSync(join(root, license)) ? read(license).trim() : "";
    // Every license disclaims warranties.
    return !section.includes(text) || !/warrant/i.test(section);
  });
  expect(missing).toEqual([]);
});
