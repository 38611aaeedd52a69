import {createTranscriptThread} from "#shell/transcripts/transcript-thread.ts";
import type {FeatureContext} from "./context.ts";
import {startDictation} from "./dictation.ts";
import {startGithub} from "./github.ts";
import {startLocalFiles} from "./local-files.ts";
import {startLocalProjects} from "./local-projects.ts";
import {startProjectMemory} from "./project-memory.ts";
import {startProjectUpload} from "./project-upload.ts";
import {startTobble} from "./tobble.ts";
import {startTranscripts} from "./transcripts.ts";

export type DesktopFeatures = ReturnType<typeof startFeatures>;

/** Creates the features and registers their IPC handlers. Runs before Electron is ready. */
export function startFeatures(context: FeatureContext) {
  const transcriptThread = createTranscriptThread();
  const discovery = startLocalProjects(context);
  const archive = startTranscripts(context, {transcriptThread, discovery});
  const memory = startProjectMemory(context);
  const github = startGithub(context, discovery);
  const projectUpload = startProjectUpload(context, {
    discovery,
    transcriptThread,
    beforeCreate: async job => github?.desktop.beforeCreate(job),
  });
  return {
    projectUpload,
    archive,
    memory,
    github,
    tobble: startTobble(context, {discovery, memory, github: github?.desktop}),
    dictation: startDictation(context),
    localFiles: startLocalFiles(context),
  };
}
