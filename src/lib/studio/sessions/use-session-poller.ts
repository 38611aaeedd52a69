import {useEffect, useState} from "react";
import {stretchPollInterval} from "#src/lib/app/windows/background-polling.ts";
import {createPoller, type Poller} from "#src/lib/state/poller.ts";
import type {ReadableStore} from "#src/lib/state/store.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {isPageVisible, onFocus, onOnline, onVisible, type WakeSource} from "#src/lib/state/wake-sources.ts";

export const SESSION_REQUEST_TIMEOUT_MS = 12_000;
const LIVE_INTERVAL_MS = 1500;
const IDLE_INTERVAL_MS = 10_000;

export interface SessionScope {
  readonly roomId: string;
  readonly threadId: string;
  readonly token: string;
}

interface PolledController {
  readonly state: ReadableStore<unknown>;
  /** Never rejects. */
  readonly refresh: () => Promise<void>;
  readonly dispose: () => void;
}

interface SessionPollerOptions<Controller> {
  readonly create: (scope: SessionScope) => Controller;
  /** The session has a reply that is streaming or queued. */
  readonly active: boolean;
  /** Whether something is waiting for the user, which keeps polling fast without an active reply. */
  readonly isWaiting: (controller: Controller) => boolean;
  readonly wakeOn?: readonly WakeSource[];
}

/**
 * Owns one controller per scope and calls its `refresh` on a timer. Returns undefined for a null scope, and never
 * returns a previous scope's controller.
 */
export function useSessionPoller<Controller extends PolledController>(
  scope: SessionScope | null,
  options: SessionPollerOptions<Controller>,
): Controller | undefined {
  const key = scope && JSON.stringify([scope.roomId, scope.threadId, scope.token]);
  const latest = useLatest({...options, scope});
  const [held, setHeld] = useState<{key: string; controller: Controller; poller: Poller<void>}>();

  useEffect(() => {
    const {scope, create, wakeOn = []} = latest.current;
    if (!scope || !key) return;
    const controller = create(scope);
    const poller = createPoller({
      load: controller.refresh,
      timeoutMs: null,
      wakeOn: [onFocus, onOnline, onVisible, ...wakeOn],
      interval() {
        const {active, isWaiting} = latest.current;
        const isLive = (active || isWaiting(controller)) && isPageVisible();
        return stretchPollInterval(isLive ? LIVE_INTERVAL_MS : IDLE_INTERVAL_MS);
      },
    });
    const stop = poller.start();
    setHeld({key, controller, poller});
    return () => {
      stop();
      controller.dispose();
      setHeld(undefined);
    };
  }, [key, latest]);

  const current = held?.key === key ? held : undefined;
  const {active} = options;
  useEffect(() => {
    if (active) void current?.poller.refresh();
  }, [active, current]);

  return current?.controller;
}
