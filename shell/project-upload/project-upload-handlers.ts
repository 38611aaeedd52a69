import type {TranscriptHints} from "#shared/bridge/transcripts.ts";
import type {ChannelOptions} from "../bridge/channels.ts";
import {onlyTrusted} from "../bridge/sender-check.ts";
import {importError} from "./import-errors.ts";
import {
  createProjectImportService,
  type ProjectImportService,
  type ProjectImportServiceOptions,
} from "./import-service.ts";

export interface ProjectUploadOptions
  extends ChannelOptions,
    Pick<ProjectImportServiceOptions, "readTranscriptHints"> {
  /** Without these, complete copies are reported as unsupported. */
  readonly fullImport?: Omit<ProjectImportServiceOptions, "readTranscriptHints">;
}

/** Creates the service that copies local projects to the server, and registers its IPC handlers. */
export function registerProjectUpload({
  handlers,
  trusted,
  fullImport: options,
  readTranscriptHints,
}: ProjectUploadOptions): ProjectImportService | null {
  const fullImport = options ? createProjectImportService({...options, readTranscriptHints}) : null;
  const copies = fullImport ?? unsupportedImportService(readTranscriptHints);
  const {handle} = onlyTrusted(handlers, trusted);
  handle("kivo:projects:export-full", (_event, ...args) => copies.exportFull(args));
  handle("kivo:projects:upload-resume", (_event, ...args) => copies.resume(args));
  handle("kivo:projects:upload-cancel", (_event, ...args) => copies.cancel(args));
  handle("kivo:projects:upload-status", () => copies.list());
  handle("kivo:projects:upload-ack", (_event, ...args) => copies.acknowledge(args));
  handle("kivo:projects:uploads-busy", () => copies.busy());
  handle("kivo:projects:transcript-hints", () => copies.transcriptHints());
  return fullImport;
}

/** The fallback responses when there is no import service. */
function unsupportedImportService(
  transcriptHints: () => Promise<TranscriptHints>,
): Omit<ProjectImportService, "origin" | "shutdown"> {
  const refuse = async () => ({ok: false, error: importError("SERVER_UNSUPPORTED")}) as const;
  return {
    exportFull: refuse,
    resume: refuse,
    cancel: refuse,
    list: async () => [],
    acknowledge: async () => {},
    busy: () => false,
    transcriptHints,
  };
}
