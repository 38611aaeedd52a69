import type {FeedOptions, UpdaterPackage} from "./updater.ts";

/** The import is dynamic so that builds which cannot update never evaluate the package. */
export async function createMacUpdater(options: FeedOptions): Promise<UpdaterPackage> {
  const {MacUpdater} = await import("electron-updater");
  return new MacUpdater(options);
}
