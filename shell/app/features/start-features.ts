import {createTranscriptThread} from "#shell/transcripts/transcript-thread.ts";
import type {FeatureContext} from "./context.ts";
import {startDictation} from "./dictation.ts";
import {startGithub} from "./github.ts";
import {startLocalFiles} from "./local-files.ts";
import {startLocalProjects} from "./local-projects.ts";
import {startProjectMemory} from "./project-memory.ts";
import {projectUploadOptions} from "./project-upload.ts";
import {startTobble} from "./tobble.ts";
import {startTranscripts} from "./transcripts.ts";

export type DesktopFeatures = ReturnType<typeof startFeatures>;

/** Creates the features and registers their IPC handlers. Runs before Electron is ready. */
export function startFeatures(context: FeatureContext) {
  const transcriptThread = createTranscriptThread();
  // Uploads and GitHub depend on each other; the hook is first called long after both exist.
  const upload = projectUploadOptions(
    context,
    async (job): Promise<unknown> => github?.desktop.beforeCreate(job),
  );
  const discovery = startLocalProjects(context, {transcriptThread, upload});
  const archive = startTranscripts(context, {transcriptThread, discovery});
  const memory = startProjectMemory(context);
  const github = startGithub(context, discovery);
  return {
    discovery,
    archive,
    memory,
    github,
    tobble: startTobble(context, {discovery, memory, github: github?.desktop}),
    dictation: startDictation(context),
    localFiles: startLocalFiles(context),
  };
}
