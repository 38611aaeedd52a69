import {useEffect, useMemo} from "react";
import {useStore} from "#src/lib/state/use-store.ts";
import {createFallbackStorage, rootStorage} from "#src/lib/storage/web-storage.ts";
import {
  type SaveSource,
  saveDecisionPreference,
  saveState,
  switchDecisionAccount,
} from "./preference-saver.ts";
import {smartRoutingCaption} from "./smart-routing-texts.ts";
import {useDecisionStatus} from "./use-decision-status.ts";

export interface SmartRoutingState {
  /** What messages are sent with: switching off applies at once, switching on waits for the service. */
  readonly on: boolean;
  /** The saved position of the switch. */
  readonly value: boolean;
  /** False until the service is known to have a router. */
  readonly visible: boolean;
  readonly pending: boolean;
  readonly error: string;
  readonly disabled: boolean;
  readonly caption: string;
  readonly set: (value: boolean, source?: SaveSource) => void;
}

/** Mirrors the service's setting, so that a message sent before the status loads honours it. */
const mirror = createFallbackStorage(rootStorage);
const mirrorKey = (accountId: string) => `lumora:smart-routing:v1:${JSON.stringify([accountId])}`;

export function useSmartRouting(accountId: string, token?: string, enabled = true): SmartRoutingState {
  useEffect(() => switchDecisionAccount(accountId), [accountId]);
  const status = useDecisionStatus(token, enabled, accountId);
  const save = useStore(saveState, state => (state?.accountId === accountId ? state : undefined));

  const userSetting = status?.userSetting;
  useEffect(() => {
    if (userSetting) mirror.setItem(mirrorKey(accountId), userSetting);
  }, [accountId, userSetting]);

  return useMemo(() => {
    const value = (status?.userSetting ?? mirror.getItem(mirrorKey(accountId))) !== "off";
    const pending = save?.pending ?? false;
    const disabled = pending || !status?.userSetting;
    return {
      on: status === null || (value && !(pending && !save?.value)),
      value,
      visible: Boolean(status),
      pending,
      error: save?.error ?? "",
      disabled,
      caption: status === undefined ? "Checking Maro…" : smartRoutingCaption(status, value),
      set(next, source = "switch") {
        if (disabled || next === value) return;
        const onSaved = () => mirror.setItem(mirrorKey(accountId), next ? "on" : "off");
        void saveDecisionPreference({accountId, value: next, source, token, onSaved});
      },
    };
  }, [accountId, token, status, save]);
}
