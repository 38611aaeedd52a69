import {onTestFinished} from "vitest";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";

/** A private folder for the current test, with a path short enough for Unix sockets on macOS too. */
export async function socketFolder(): Promise<string> {
  const folder = await makePrivateFolder("lumora-", "/tmp");
  onTestFinished(() => removePrivateFolder(folder));
  return folder;
}
