/** Calls `wake` whenever it is worth trying again without waiting. Returns an unsubscribe function. */
export type WakeSource = (wake: () => void) => () => void;

function listen(target: EventTarget, type: string, listener: () => void): () => void {
  target.addEventListener(type, listener);
  return () => target.removeEventListener(type, listener);
}

export const isPageVisible = (): boolean => document.visibilityState === "visible";

export const onFocus: WakeSource = wake => listen(window, "focus", () => wake());

export const onOnline: WakeSource = wake => listen(window, "online", () => wake());

export const onVisible: WakeSource = wake =>
  listen(document, "visibilitychange", () => {
    if (isPageVisible()) wake();
  });

/** Fires when any of the sources does. */
export function anyOf(sources: readonly WakeSource[]): WakeSource {
  return wake => {
    const subscriptions = sources.map(subscribe => subscribe(wake));
    return () => {
      for (const unsubscribe of subscriptions) unsubscribe();
    };
  };
}

/** Fires when the user returns to the page, or the network does. */
export const onPageWake: WakeSource = anyOf([
  onOnline,
  onVisible,
  wake =>
    onFocus(() => {
      if (isPageVisible()) wake();
    }),
]);
