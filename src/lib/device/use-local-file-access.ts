import {useEffect} from "react";
import {type LocalFileScope, scopeKey} from "#shared/bridge/device.ts";
import {type BridgeWith, bridgeOffers} from "../bridge.ts";
import {useAction} from "../service/use-action.ts";
import {useResource} from "../state/use-resource.ts";
import {claimLocalFilesDefault, recordLocalFilesDecision} from "./local-files-default.ts";

const POLL_MS = 1500;

const OPERATIONS = ["getLocalFileSharing", "setLocalFileSharing"] as const;

export type LocalFileBridge = BridgeWith<(typeof OPERATIONS)[number]>;

export const offersLocalFiles = bridgeOffers(OPERATIONS);

export interface LocalFileSession extends LocalFileScope {
  readonly createdAt: string | undefined;
  /** Access turns on by default only here: any member can drive the agent of a session without an owner. */
  readonly isOwn: boolean;
  /** The session belongs to another member. */
  readonly disabled?: boolean;
}

/** Polls and changes one session's grant. The component must be keyed by the session. */
export function useLocalFileAccess(
  bridge: LocalFileBridge,
  {roomId, threadId, createdAt, isOwn, disabled}: LocalFileSession,
) {
  const scope = {roomId, threadId};
  const key = scopeKey(scope);

  const {
    run,
    pending: busy,
    error: note,
  } = useAction(
    async (allowed: boolean, automatic: boolean): Promise<void> => {
      try {
        setData(await bridge.setLocalFileSharing(scope, allowed));
      } catch (error) {
        if (!automatic) throw error;
      }
    },
    {describeError: () => "Could not change access. Try again."},
  );
  const {
    data: value,
    error,
    setData,
  } = useResource([key], () => bridge.getLocalFileSharing(scope), {
    interval: POLL_MS,
    when: () => !busy,
  });
  const check = error !== undefined ? "unavailable" : value ? "ready" : "checking";

  useEffect(() => {
    if (check !== "ready" || disabled || busy) return;
    if (value?.allowed) recordLocalFilesDecision(key);
    else if (isOwn && claimLocalFilesDefault(key, createdAt)) void run(true, true);
  }, [check, value, disabled, busy, key, createdAt, isOwn, run]);

  function setAllowed(allowed: boolean): void {
    recordLocalFilesDecision(key);
    void run(allowed, false);
  }

  return {value, check, busy, note, setAllowed} as const;
}
