import * as electron from "electron";
import {startShell} from "./app/start-shell.ts";
import {createLocalProjectServices} from "./local-projects/local-project-services.ts";

// The areas that plug into the shell are named here, each by the record that `DesktopServices` describes.
startShell(electron, {
  directory: import.meta.dirname,
  services: {
    localProjects: createLocalProjectServices(),
  },
});
