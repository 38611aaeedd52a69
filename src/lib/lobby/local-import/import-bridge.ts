import type {FullImportProgress} from "#shared/bridge/project-copies.ts";
import {isObjectValue, type ShellBridge} from "#src/lib/bridge.ts";

/** The stages of an upload in progress, which excludes a paused one. */
export const UPLOAD_ACTIVE_STAGES: ReadonlySet<string> = new Set<FullImportProgress["stage"]>([
  "reading",
  "packing",
  "uploading",
  "verifying",
]);

type HistoryArchiveBridge = Required<
  Pick<ShellBridge, "listProjectHistoryArchive" | "readProjectHistoryArchive" | "discoverProjects">
>;

/** Whether the shell can read transcripts of local coding tools. */
export function hasHistoryArchiveBridge(bridge: unknown): bridge is HistoryArchiveBridge {
  return (
    isObjectValue(bridge) &&
    ["listProjectHistoryArchive", "readProjectHistoryArchive", "discoverProjects"].every(
      member => typeof Reflect.get(bridge, member) === "function",
    )
  );
}

export async function isProjectUploadBusy(
  bridge: Pick<ShellBridge, "projectUploadsBusy"> | null | undefined,
): Promise<boolean> {
  try {
    return Boolean(await bridge?.projectUploadsBusy?.());
  } catch {
    return false;
  }
}
