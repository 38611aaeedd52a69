import {cp, symlink} from "node:fs/promises";
import {join} from "node:path";
import {helperLocation} from "#shell/device/dictation/helper-process.ts";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {type HelperScript, installScriptedHelper} from "#standins/dictation/scripted-helper.ts";
import {openProjectOnDesktop} from "./studio.ts";

const ROOT = join(import.meta.dirname, "../..");

/** Opens a project in a copy of the build that runs on a simulated Mac, with a scripted recognizer. */
export async function openProjectWithDictation(script: HelperScript) {
  const program = testFolder();
  await cp(join(ROOT, "package.json"), join(program, "package.json"));
  await cp(join(ROOT, "dist/shell"), join(program, "dist/shell"), {recursive: true});
  await symlink(join(ROOT, "dist/interface"), join(program, "dist/interface"));
  const helper = installScriptedHelper(helperLocation(join(program, "dist/shell")), script);
  return {helper, ...(await openProjectOnDesktop({}, {program, macBundle: join(program, "Lumora.app")}))};
}
