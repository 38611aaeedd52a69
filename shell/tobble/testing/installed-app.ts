import {join} from "node:path";
import {testFolder} from "#shell/files/testing/temporary-folder.ts";
import {writeTestFiles} from "#shell/git/testing/repositories.ts";
import {launcherPaths} from "../launcher/launcher-links.ts";

/** An app bundle in a temporary home folder. Its executable prints the launcher's variables and its arguments. */
export function installedApp(name = "Lumora.app", home = testFolder()) {
  const app = join(home, name);
  writeTestFiles(app, {
    "Contents/MacOS/Lumora": {
      executable: `#!/bin/sh\nprintf '%s\\n' "$TOBBLE_SELF" "$ELECTRON_RUN_AS_NODE" "$NODE_OPTIONS" "$@"\n`,
    },
    "Contents/Resources/tobble/bin/tobble.mjs": "",
  });
  return {
    home,
    app,
    packaged: true,
    execPath: join(app, "Contents/MacOS/Lumora"),
    resourcesPath: join(app, "Contents/Resources"),
    launcher: launcherPaths(home).launcher,
  };
}
