import type {LocalProjectServices} from "../app/desktop-services.ts";
import {registerProjectHistoryArchive} from "../transcripts/archive/archive-channels.ts";
import {createProjectHistoryReader, registerProjectHistory} from "../transcripts/history-reader.ts";
import {createTranscriptThread} from "../transcripts/transcript-thread.ts";
import {registerProjectDiscovery} from "./project-discovery-channels.ts";
import {createGitProjectExport} from "./snapshot/git-project-export.ts";

/** Local projects and the conversations that local agents had in them, as the shell plugs them in. */
export function createLocalProjectServices(): LocalProjectServices {
  const thread = createTranscriptThread();
  return {
    registerProjectDiscovery: options =>
      registerProjectDiscovery({
        ...options,
        createGitProjectExport,
        readTranscriptHints: folders => thread.call("readTranscriptHints", folders),
      }),
    createProjectHistoryReader: discovery => createProjectHistoryReader({discovery}),
    registerProjectHistory,
    registerProjectHistoryArchive: options =>
      registerProjectHistoryArchive({...options, readerOptions: {thread}}),
  };
}
