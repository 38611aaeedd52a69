/** Project snapshots as Git bundles, written by the app and read by the service. */
export {importGitProjectBundle} from "./bundle-import.ts";
export {createGitProjectBundle} from "./bundle-writer.ts";
export {materializeGitProjectBundle} from "./project-materialisation.ts";
export {validateGitProjectPath} from "./project-paths.ts";
export {GIT_PROJECT_LIMITS, GIT_PROJECT_REF, GitProjectError} from "./transfer-settings.ts";
