import {createStore} from "#src/lib/state/store.ts";

const inFlight = createStore(0);

/** Counts a message send or an upload as in flight until the returned function is called. */
export function beginInFlightWork(): () => void {
  let hasEnded = false;
  inFlight.update(count => count + 1);
  return () => {
    if (hasEnded) return;
    hasEnded = true;
    inFlight.update(count => count - 1);
  };
}

export async function trackInFlightWork<T>(work: Promise<T>): Promise<T> {
  const end = beginInFlightWork();
  try {
    return await work;
  } finally {
    end();
  }
}

/** Resolves to true once nothing is in flight, or to false on timeout. */
export function waitForInFlightWork(ms: number): Promise<boolean> {
  if (!inFlight.get()) return Promise.resolve(true);
  const {promise, resolve} = Promise.withResolvers<boolean>();
  const settle = (isDone: boolean) => {
    clearTimeout(timer);
    unsubscribe();
    resolve(isDone);
  };
  const timer = setTimeout(() => settle(false), ms);
  const unsubscribe = inFlight.subscribe(() => {
    if (!inFlight.get()) settle(true);
  });
  return promise;
}
