import type {BeforeProjectUploadCreate} from "#shell/project-upload/client/upload-run.ts";
import type {ProjectCopyOptions} from "#shell/project-upload/project-discovery-channels.ts";
import {type FeatureContext, inUserData} from "./context.ts";

/** Project discovery creates the import service from these options and registers its IPC handlers. */
export function projectUploadOptions(
  context: FeatureContext,
  beforeCreate: BeforeProjectUploadCreate,
): ProjectCopyOptions {
  const {
    runtime: {app, powerSaveBlocker},
    serviceUrl,
    getOwner,
    broadcast,
  } = context;
  return {
    serviceUrl,
    getOwner,
    directory: inUserData(context, "project-uploads"),
    appVersion: app.getVersion(),
    beforeCreate,
    broadcast,
    keepAwake: {
      start: () => powerSaveBlocker.start("prevent-app-suspension"),
      stop: id => powerSaveBlocker.stop(id),
    },
  };
}
