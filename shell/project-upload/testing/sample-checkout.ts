import {randomBytes} from "node:crypto";
import {readdirSync, readFileSync} from "node:fs";
import {join} from "node:path";
import {errnoCode} from "#shared/files/errno.ts";
import type {GitWorkshop, TestRepository} from "#shell/git/testing/repositories.ts";
import type {UploadSession} from "#standins/service/uploads/upload-session.ts";
import {repositoryFolder} from "#standins/service/uploads/verification.ts";

export const ENV_SECRET = "never-committed-4f9c2a";

const refsOf = (repository: TestRepository) =>
  repository.git("for-each-ref", "--format=%(objectname) %(refname)", "refs/heads", "refs/tags");

/** A checkout with two branches, a tag, uncommitted work, a `.env`, and `assetBytes` of incompressible history. */
export function createSampleCheckout(workshop: GitWorkshop, assetBytes: number) {
  const repository = workshop.repository("tidepool", {"README.md": "# Tidepool\n"});
  repository.git("tag", "--annotate", "--message", "First release", "v1");
  repository.git("checkout", "--quiet", "-b", "artwork");
  repository.commit("Add the artwork", {"artwork.bin": randomBytes(assetBytes)});
  repository.git("checkout", "--quiet", "main");
  repository.commit("Add the entry point", {"src/main.ts": "export const tide = 1;\n"});
  repository.write({"src/main.ts": "export const tide = 2;\n", ".env": `API_KEY=${ENV_SECRET}\n`});
  return {
    path: repository.path,
    /** Object ids cover every byte, so an equal `receivedCopy` is an identical one. */
    expectedCopy: {
      refs: refsOf(repository),
      workingTree: repository.git("rev-parse", `${repository.git("stash", "create")}^{tree}`),
    },
  };
}

/** What the stand-in service holds for a committed upload of the sample checkout. */
export function receivedCopy(workshop: GitWorkshop, session: UploadSession) {
  const repository = workshop.at(repositoryFolder(session));
  return {refs: refsOf(repository), workingTree: repository.git("rev-parse", "refs/lumora/working^{tree}")};
}

/** Lists the files under `folder` that contain `text`. */
export const filesContaining = (folder: string, text: string) =>
  readdirSync(folder, {recursive: true, withFileTypes: true})
    .filter(entry => entry.isFile())
    .map(entry => join(entry.parentPath, entry.name))
    .filter(file => readIfPresent(file)?.includes(text));

/** A Chromium that is still shutting down deletes its temporary files between the listing and the read. */
function readIfPresent(file: string): Buffer | undefined {
  try {
    return readFileSync(file);
  } catch (error) {
    if (errnoCode(error) === "ENOENT") return undefined;
    throw error;
  }
}
