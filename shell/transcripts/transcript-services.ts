import type {LocalProjectServices} from "../app/desktop-services.ts";
import {registerProjectHistoryArchive} from "./archive/archive-channels.ts";
import {createProjectHistoryReader, registerProjectHistory} from "./history-reader.ts";
import {createTranscriptThread} from "./transcript-thread.ts";

type TranscriptServices = Omit<LocalProjectServices, "registerProjectDiscovery">;

/** The readers of local agents' transcripts, as the shell plugs them in. */
export function createTranscriptServices(): TranscriptServices {
  const thread = createTranscriptThread();
  return {
    createProjectHistoryReader: discovery => createProjectHistoryReader({discovery}),
    registerProjectHistory,
    registerProjectHistoryArchive: options =>
      registerProjectHistoryArchive({...options, readerOptions: {thread}}),
  };
}
