import type {
  ProjectCopyOptions,
  ProjectDiscoveryOptions,
} from "#shell/local-projects/project-discovery-channels.ts";
import {type FeatureContext, inUserData} from "./context.ts";

export type ProjectUploadOptions = Pick<ProjectDiscoveryOptions, "fullImport" | "createProjectImportService">;

/** Project discovery creates the import service from these options and registers its IPC handlers. */
export function projectUploadOptions(
  context: FeatureContext,
  beforeCreate: ProjectCopyOptions["beforeCreate"],
): ProjectUploadOptions {
  const {
    runtime: {app, powerSaveBlocker},
    serviceUrl,
    getOwner,
    broadcast,
  } = context;
  return {
    fullImport: {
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
    },
  };
}
