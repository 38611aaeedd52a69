import type {TranscriptHints} from "#shared/bridge/transcripts.ts";
import type {ChannelOptions} from "../bridge/channels.ts";
import {onlyTrusted} from "../bridge/sender-check.ts";
import type {BrowserWindow, Dialog, Shell, WebContents} from "../electron-types.ts";
import {
  createProjectDiscovery,
  type DiscoveryOptions,
  type DiscoveryService,
} from "../local-projects/project-discovery.ts";
import type {readTranscriptHints} from "../transcripts/transcript-hints.ts";
import {importError} from "./import-errors.ts";
import {
  createProjectImportService,
  type ProjectImportService,
  type ProjectImportServiceOptions,
} from "./import-service.ts";

export type ProjectCopyOptions = Omit<
  ProjectImportServiceOptions,
  "discovery" | "readTranscriptHints" | "homeDirectory"
>;

export interface ProjectDiscoveryOptions extends DiscoveryOptions, ChannelOptions {
  readonly dialog: Pick<Dialog, "showOpenDialog">;
  readonly shell: Pick<Shell, "showItemInFolder">;
  /** Returns the renderer's window, falling back to the lead window. */
  readonly getWindow: (page: WebContents) => BrowserWindow | null;
  /** Without these, complete copies are reported as unsupported. */
  readonly fullImport?: ProjectCopyOptions;
  readonly readTranscriptHints: typeof readTranscriptHints;
}

/** Creates the catalogue of local projects and registers its IPC handlers. */
export function registerProjectDiscovery({
  handlers,
  trusted,
  dialog,
  shell,
  getWindow,
  fullImport: copyOptions,
  readTranscriptHints: readHints,
  ...options
}: ProjectDiscoveryOptions): DiscoveryService & {readonly fullImport: ProjectImportService | null} {
  const {codexHome, homeDirectory} = options;
  const discovery = createProjectDiscovery(options);
  const transcriptHints = () => readHints({codexHome, homeDirectory});
  const fullImport = copyOptions
    ? createProjectImportService({
        ...copyOptions,
        discovery,
        homeDirectory,
        readTranscriptHints: transcriptHints,
      })
    : null;
  const copies = fullImport ?? unsupportedImportService(transcriptHints);
  const {handle} = onlyTrusted(handlers, trusted);

  handle("kivo:projects:discover", () => discovery.discover());
  handle("kivo:projects:choose", async ({sender}) => {
    const dialogOptions = {title: "Choose a project folder", properties: ["openDirectory" as const]};
    const window = getWindow(sender);
    const {canceled, filePaths} = await (window
      ? dialog.showOpenDialog(window, dialogOptions)
      : dialog.showOpenDialog(dialogOptions));
    const [folder] = filePaths;
    return canceled || folder === undefined ? null : await discovery.chooseFolder(folder);
  });
  handle("kivo:projects:preview", (_event, checkoutId) => discovery.preview(checkoutId));
  handle("kivo:projects:read", (_event, previewId, paths) => discovery.readSelection(previewId, paths));
  handle("kivo:projects:preview-git", (_event, checkoutId) => discovery.previewGit(checkoutId));
  handle("kivo:projects:export-git", (_event, reviewId, paths) => discovery.exportGit(reviewId, paths));
  handle("kivo:projects:reveal", async (_event, checkoutId) => {
    const {checkout} = await discovery.getCheckout(checkoutId);
    shell.showItemInFolder(checkout.path);
  });

  handle("kivo:projects:export-full", (_event, ...args) => copies.exportFull(args));
  handle("kivo:projects:upload-resume", (_event, ...args) => copies.resume(args));
  handle("kivo:projects:upload-cancel", (_event, ...args) => copies.cancel(args));
  handle("kivo:projects:upload-status", () => copies.list());
  handle("kivo:projects:upload-ack", (_event, ...args) => copies.acknowledge(args));
  handle("kivo:projects:uploads-busy", () => copies.busy());
  handle("kivo:projects:transcript-hints", () => copies.transcriptHints());
  return {...discovery, fullImport};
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
