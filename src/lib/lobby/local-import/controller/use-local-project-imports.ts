import {useEffect, useLayoutEffect, useMemo} from "react";
import type {SessionBundle} from "#shared/service/records.ts";
import type {ShellBridge} from "#src/lib/bridge.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {importStorage} from "#src/lib/storage/web-storage.ts";
import {type ImportAccount, useAccountScope} from "../account-scope.ts";
import {hasImportBridge, type ImportCheckout} from "../import-bridge.ts";
import type {ImportNoticeContent} from "../import-notice.ts";
import {importAnnouncement} from "../import-stages.ts";
import type {JoinProject} from "./import-steps.ts";
import {createImportsController} from "./imports-controller.ts";
import {createImportsStore, findBusyRow} from "./imports-state.ts";
import {type ImportRowState, rowState} from "./row-state.ts";

export interface LocalImportsInput<Guard> {
  readonly account: ImportAccount | null;
  readonly serverUrl: string;
  readonly bridge: ShellBridge | undefined;
  /** The account's projects; null until the Lobby has loaded them. */
  readonly recentRoomIds: ReadonlySet<string> | null;
  /** Captures the window's navigation state. */
  readonly navigationGuard: () => Guard;
  /** Opens the project, or returns false if the window has navigated since `guard` was taken. */
  readonly join: (
    bundle: SessionBundle,
    notice: ImportNoticeContent | null,
    guard: Guard,
    transcript?: {readonly checkoutPath: string},
  ) => Promise<boolean>;
}

export interface LocalImportsController {
  readonly rowState: (path: string, checkout?: ImportCheckout) => ImportRowState;
  /** To be called whenever the folders have been scanned. */
  readonly onScanned: () => void;
  /** The folder's main action: opens its project, or imports it. */
  readonly start: (checkout: ImportCheckout) => void;
  readonly connect: (checkout: ImportCheckout) => void;
  readonly convert: (checkout: ImportCheckout) => void;
  readonly cancel: (path: string) => void;
  readonly openNow: (path: string) => void;
  readonly openNowForRoom: (roomId: string) => void;
  readonly retry: (path: string) => void;
  readonly ownsRoom: (roomId: string) => boolean;
  readonly lobbyStatus: string | null;
  readonly busy: boolean;
  readonly announcement: string;
  /** Increases whenever an import creates a project. */
  readonly committedProjects: number;
  readonly copyingConversationsRoomId: string | null;
}

/** The state behind the Lobby's list of local folders. One per window, so that imports outlive the Lobby. */
export function useLocalProjectImports<Guard>(input: LocalImportsInput<Guard>): LocalImportsController {
  const {account, serverUrl, bridge, recentRoomIds} = input;
  const latest = useLatest(input);
  const scope = useAccountScope(account, serverUrl, importStorage);
  const isSignedIn = account !== null;

  const {store, controller} = useMemo(() => {
    const state = createImportsStore(scope.store.read());
    const prepareJoin = (): JoinProject => {
      const guard = latest.current.navigationGuard();
      return (bundle, notice, transcript) => latest.current.join(bundle, notice, guard, transcript);
    };
    const canImport = isSignedIn && hasImportBridge(bridge);
    return {
      store: state,
      controller: canImport ? createImportsController({scope, bridge, state, prepareJoin}) : undefined,
    };
  }, [scope, bridge, isSignedIn, latest]);

  useLayoutEffect(() => store.patch({roomIds: recentRoomIds}), [store, recentRoomIds]);
  useEffect(() => controller?.activate(), [controller]);

  const state = useStore(store);
  const busyRow = findBusyRow(state);
  const isCopyingConversations = busyRow?.stage.stage === "copying-conversations" && !busyRow.cancelled;
  return {
    rowState: (path, checkout = {id: "", path}) => rowState({...state, bridge, serverUrl}, checkout),
    onScanned: () => controller?.onScanned(),
    start: checkout => controller?.start(checkout),
    connect: checkout => controller?.connect(checkout),
    convert: checkout => controller?.convert(checkout),
    cancel: path => controller?.cancel(path),
    openNow: path => controller?.openNow(path),
    openNowForRoom: roomId => controller?.openNowForRoom(roomId),
    retry: path => void controller?.retry(path),
    ownsRoom: roomId => recentRoomIds?.has(roomId) ?? false,
    lobbyStatus: state.lobbyStatus,
    busy: busyRow !== undefined,
    announcement: busyRow ? importAnnouncement(busyRow.stage) : "",
    committedProjects: state.committedProjects,
    copyingConversationsRoomId: (isCopyingConversations && busyRow.committed?.roomId) || null,
  };
}
