import {mkdir, rename, rm} from "node:fs/promises";
import {basename, dirname, join} from "node:path";

/** Fills a temporary sibling and renames it into place, so that readers never see a partial folder. */
export async function replaceFolder(folder: string, fill: (next: string) => Promise<unknown>): Promise<void> {
  const beside = (state: string) => join(dirname(folder), `.${state}-${basename(folder)}-${process.pid}`);
  const [next, previous] = [beside("next"), beside("previous")];
  try {
    await mkdir(next, {recursive: true});
    await fill(next);
    await rename(folder, previous).catch(error => {
      if (error.code !== "ENOENT") throw error;
    });
    await rename(next, folder);
  } finally {
    await Promise.all([next, previous].map(path => rm(path, {recursive: true, force: true})));
  }
}
