import {useEffect, useMemo, useSyncExternalStore} from "react";
import {addLeaveTask} from "../app/leaving/leave-guards.ts";
import {useLatest} from "../state/use-latest.ts";
import {type DictationBridge, DictationController, isDictationActive} from "./dictation-controller.ts";

const LEAVE_TIMEOUT_MS = 3000;

/** Stops an active dictation and waits briefly, so that its text still reaches the draft. */
async function finishDictation(controller: DictationController): Promise<void> {
  const isActive = () => isDictationActive(controller.getSnapshot().recording);
  if (!isActive()) return;
  const ended = Promise.withResolvers<void>();
  const timer = setTimeout(ended.resolve, LEAVE_TIMEOUT_MS);
  const unsubscribe = controller.subscribe(() => isActive() || ended.resolve());
  void controller.stop();
  await ended.promise;
  clearTimeout(timer);
  unsubscribe();
}

/** One controller per draft. Changing `scopeKey` or unmounting cancels its dictation; leaving the project finishes it. */
export function useDictation(bridge: DictationBridge, scopeKey: string, onFinal: (text: string) => void) {
  const latest = useLatest({scopeKey, onFinal});
  const controller = useMemo(
    () =>
      new DictationController(bridge, text => {
        if (latest.current.scopeKey === scopeKey) latest.current.onFinal(text);
      }),
    [bridge, scopeKey, latest],
  );
  useEffect(() => controller.attach(), [controller]);
  useEffect(() => addLeaveTask(() => finishDictation(controller)), [controller]);
  return {...useSyncExternalStore(controller.subscribe, controller.getSnapshot), controller};
}
