import {createGitProjectExport} from "#shell/local-projects/snapshot/git-project-export.ts";
import {
  type ProjectCopyOptions,
  registerProjectDiscovery,
} from "#shell/project-upload/project-discovery-channels.ts";
import type {TranscriptThread} from "#shell/transcripts/transcript-thread.ts";
import {type FeatureContext, inUserData} from "./context.ts";

export function startLocalProjects(
  context: FeatureContext,
  {
    transcriptThread,
    upload,
  }: {readonly transcriptThread: TranscriptThread; readonly upload: ProjectCopyOptions},
) {
  const {channels, runtime, getWindow} = context;
  return registerProjectDiscovery({
    ...channels,
    fullImport: upload,
    dialog: runtime.dialog,
    shell: runtime.shell,
    getWindow,
    chosenFoldersFile: inUserData(context, "chosen-project-folders.json"),
    folderHistoryFile: inUserData(context, "folder-history.json"),
    createGitProjectExport,
    readTranscriptHints: folders => transcriptThread.call("readTranscriptHints", folders),
  });
}
