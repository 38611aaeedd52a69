import {useEffect, useRef, useState} from "react";
import type {DiscoveredProject, DiscoveryResult} from "#shared/bridge/local-projects.ts";
import type {TobbleSyncState} from "#shared/bridge/tobble.ts";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {type Resource, useResource} from "#src/lib/state/use-resource.ts";
import {onFocus, type WakeSource} from "#src/lib/state/wake-sources.ts";
import type {LocalImportsController} from "../local-import/controller/use-local-project-imports.ts";
import {ignoreFailure} from "../local-import/import-bridge.ts";
import {type FolderRow, folderRows, uploadRow} from "./folder-rows.ts";

const RESCAN_AFTER_MS = 30_000;

/** Scans on mount, and again on focus if the list is idle and the last scan is old enough. */
export function useDiscovery(
  discover: () => Promise<DiscoveryResult>,
  isIdle: boolean,
): Resource<DiscoveryResult> {
  const idle = useLatest(isIdle);
  const startedAt = useRef(0);
  const onStaleFocus: WakeSource = wake =>
    onFocus(() => {
      if (idle.current && Date.now() - startedAt.current >= RESCAN_AFTER_MS) wake();
    });
  const scan = () => {
    startedAt.current = Date.now();
    return discover();
  };
  return useResource([], scan, {wakeOn: [onStaleFocus], timeoutMs: null});
}

/** The discovered and picked folders, followed by running or failed uploads of folders that are not among them. */
export function useFolderRows(
  bridge: ShellBridge,
  imports: LocalImportsController,
  scanned: readonly DiscoveredProject[],
  picked: readonly DiscoveredProject[],
): FolderRow[] {
  const rows = folderRows(scanned, picked);
  const kindOf = (path: string) => imports.rowState(path).kind;
  const isBusyUnlisted = imports.busy && !rows.some(({checkout}) => kindOf(checkout.path) === "busy");

  const {data: uploads = [], reload} = useResource(
    [],
    async () => (await bridge.getProjectUploads?.()) ?? [],
  );
  // biome-ignore lint/correctness/useExhaustiveDependencies: a reload keeps the rows, which a new key would drop
  useEffect(() => void reload(), [isBusyUnlisted]);

  for (const upload of uploads) {
    const path = upload.checkoutPath;
    if (kindOf(path) !== "idle" && !rows.some(({checkout}) => checkout.path === path))
      rows.push(uploadRow(upload));
  }
  return rows;
}

/** Registers each folder connected to one of the account's projects with the shell's background refresh, once. */
export function useFolderRegistration(
  bridge: ShellBridge,
  rows: readonly FolderRow[],
  ownsRoom: (roomId: string) => boolean,
): void {
  const registered = useRef(new Set<string>());
  useEffect(() => {
    for (const {id, path, tobbleProject} of rows.map(({checkout}) => checkout)) {
      const pair = JSON.stringify([path, tobbleProject]);
      if (!id || !tobbleProject || !ownsRoom(tobbleProject) || registered.current.has(pair)) continue;
      registered.current.add(pair);
      bridge.registerTobbleFolder?.(id, tobbleProject).catch(ignoreFailure);
    }
  });
}

export function useTobbleState(bridge: ShellBridge): TobbleSyncState | undefined {
  const {data: initial} = useResource([], async () => bridge.getTobbleState?.());
  const [pushed, setPushed] = useState<TobbleSyncState>();
  useEffect(() => bridge.onTobbleState?.(setPushed), [bridge]);
  return pushed ?? initial;
}
