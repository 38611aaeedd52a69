import type {DiscoveredCheckout} from "#shared/bridge/local-projects.ts";
import type {FullImportProgress, FullImportSummary} from "#shared/bridge/project-copies.ts";
import {type BridgeWith, bridgeOffers, type ShellBridge} from "#src/lib/bridge.ts";
import {sameOrigin} from "#src/lib/service/addresses.ts";

/** The stages of an upload in progress, which excludes a paused one. */
export const UPLOAD_ACTIVE_STAGES: ReadonlySet<string> = new Set<FullImportProgress["stage"]>([
  "reading",
  "packing",
  "uploading",
  "verifying",
]);

const ARCHIVE_OPERATIONS = [
  "listProjectHistoryArchive",
  "readProjectHistoryArchive",
  "discoverProjects",
] as const;

const IMPORT_BRIDGE_OPERATIONS = [
  ...ARCHIVE_OPERATIONS,
  "exportFullProject",
  "resumeProjectUpload",
  "cancelProjectUpload",
  "getProjectUploads",
  "acknowledgeProjectUpload",
  "onProjectUploadProgress",
  "readTranscriptHints",
] as const;

const GITHUB_OPERATIONS = [
  "getTobbleGithubConnection",
  "prepareTobbleGithubProject",
  "cancelTobbleGithubProject",
] as const;

export type HistoryArchiveBridge = BridgeWith<(typeof ARCHIVE_OPERATIONS)[number]>;
export type ImportBridge = BridgeWith<(typeof IMPORT_BRIDGE_OPERATIONS)[number]>;

/** The shell can read transcripts of local coding tools. */
export const hasHistoryArchiveBridge = bridgeOffers(ARCHIVE_OPERATIONS);
/** False for a desktop app that is too old to import. */
export const hasImportBridge = bridgeOffers(IMPORT_BRIDGE_OPERATIONS);
/** Only the primary application process connects folders to Git sync. */
export const hasConnectBridge = bridgeOffers(["connectTobbleProject"]);
export const hasGithubBridge = bridgeOffers(GITHUB_OPERATIONS);

/** The id is empty for a folder that is only known from its upload. */
export type ImportCheckout = Pick<DiscoveredCheckout, "id" | "path"> &
  Partial<Pick<DiscoveredCheckout, "remote" | "tobbleProject" | "presence">>;

export function offersConnect(bridge: ShellBridge | undefined, checkout: ImportCheckout): boolean {
  return hasConnectBridge(bridge) && checkout.remote === "github" && !checkout.tobbleProject;
}

/** The folder is on GitHub, or has no remote and can be published there. */
export const suitsGithub = ({remote}: ImportCheckout): boolean => remote === "github" || remote === "none";

/** For cancels and acknowledgements, whose failure leaves nothing to do or to show. */
export const ignoreFailure = (): undefined => undefined;

export async function isProjectUploadBusy(
  bridge: Pick<ShellBridge, "projectUploadsBusy"> | null | undefined,
): Promise<boolean> {
  try {
    return Boolean(await bridge?.projectUploadsBusy?.());
  } catch {
    return false;
  }
}

/** Runs discovery and returns the available checkout at `path`. A failed scan finds nothing. */
export async function findCheckout(
  bridge: ShellBridge,
  path: string,
): Promise<DiscoveredCheckout | undefined> {
  const discovery = await bridge.discoverProjects?.().catch(() => undefined);
  return discovery?.projects
    .flatMap(({checkouts}) => checkouts)
    .find(checkout => checkout.path === path && checkout.available);
}

/** The shell's uploads to this service. A failed call lists none. */
export async function listUploads(bridge: ImportBridge, serverUrl: string): Promise<FullImportSummary[]> {
  const uploads = await bridge.getProjectUploads().catch(() => []);
  return uploads.filter(({serviceOrigin}) => sameOrigin(serviceOrigin, serverUrl));
}
