import {cp, mkdir, writeFile} from "node:fs/promises";
import {join} from "node:path";
import {onTestFinished} from "vitest";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";

/**
 * Copies the built shell with `html` as its renderer, so that the test alone talks to it. Returns the package
 * folder.
 */
export async function programWithPage(html: string): Promise<string> {
  const folder = await makePrivateFolder("lumora-program-");
  onTestFinished(() => removePrivateFolder(folder));
  for (const name of ["shell", "tobble"])
    await cp(join(import.meta.dirname, "../../dist", name), join(folder, name), {recursive: true});
  await mkdir(join(folder, "interface"));
  await writeFile(join(folder, "interface/index.html"), html);
  const manifest = {name: "lumora", version: "0.1.0", type: "module", main: "shell/main.js"};
  await writeFile(join(folder, "package.json"), JSON.stringify(manifest));
  return folder;
}
