import type {
  FullImportResult,
  FullImportSummary,
  UploadCancelOutcome,
} from "#shared/bridge/project-copies.ts";
import type {TranscriptHints} from "#shared/bridge/transcripts.ts";
import type {GetOwner} from "../account/account-transition.ts";
import type {Broadcast, ChannelOptions} from "../bridge/channels.ts";
import {onlyTrusted} from "../bridge/sender-check.ts";
import type {BrowserWindow, Dialog, Shell, WebContents} from "../electron-types.ts";
import {importError} from "../project-upload/import-errors.ts";
import type {readTranscriptHints} from "../transcripts/transcript-hints.ts";
import {createProjectDiscovery, type DiscoveryOptions, type DiscoveryService} from "./project-discovery.ts";

/** Uploads complete projects to the service. Operations take the raw IPC arguments and never reject. */
export interface ProjectImportService {
  exportFull(args: readonly unknown[]): Promise<FullImportResult>;
  resume(args: readonly unknown[]): Promise<FullImportResult>;
  cancel(args: readonly unknown[]): Promise<UploadCancelOutcome>;
  list(): Promise<readonly FullImportSummary[]>;
  acknowledge(args: readonly unknown[]): Promise<void>;
  transcriptHints(): Promise<TranscriptHints>;
  /** Whether an upload is running in this process. */
  busy(): boolean;
  /** Pauses running uploads and accepts no new ones. */
  shutdown(): void;
}

export interface ProjectCopyOptions {
  readonly serviceUrl: string;
  readonly getOwner: GetOwner;
  /** Where unfinished uploads are stored. */
  readonly directory: string;
  readonly appVersion: string;
  /** Runs before the upload is created on the service. */
  readonly beforeCreate?: (upload: {
    readonly checkoutPath: string;
    readonly importId: string;
    readonly signal: AbortSignal;
  }) => Promise<unknown>;
  readonly broadcast: Broadcast;
  readonly keepAwake: {start(): number; stop(id: number): void};
}

export interface ProjectImportServiceOptions extends ProjectCopyOptions {
  readonly discovery: Pick<DiscoveryService, "getCheckout">;
  readonly codexHome?: string;
  readonly homeDirectory?: string;
}

export interface ProjectDiscoveryOptions extends DiscoveryOptions, ChannelOptions {
  readonly dialog: Pick<Dialog, "showOpenDialog">;
  readonly shell: Pick<Shell, "showItemInFolder">;
  /** Returns the renderer's window, falling back to the lead window. */
  readonly getWindow: (page: WebContents) => BrowserWindow | null;
  /** Complete copies need both of these. */
  readonly fullImport?: ProjectCopyOptions;
  readonly createProjectImportService?: (options: ProjectImportServiceOptions) => ProjectImportService;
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
  createProjectImportService,
  readTranscriptHints: readHints,
  ...options
}: ProjectDiscoveryOptions): DiscoveryService & {readonly fullImport: ProjectImportService | null} {
  const {codexHome, homeDirectory} = options;
  const discovery = createProjectDiscovery(options);
  const fullImport =
    copyOptions && createProjectImportService
      ? createProjectImportService({discovery, codexHome, homeDirectory, ...copyOptions})
      : null;
  const copies = fullImport ?? unsupportedImportService(() => readHints({codexHome, homeDirectory}));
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
): Omit<ProjectImportService, "shutdown"> {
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
