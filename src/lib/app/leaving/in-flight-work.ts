let inFlight = 0;
const waiters = new Set<() => void>();

/** Counts a message send or an upload as in flight until the returned function is called. */
export function beginInFlightWork(): () => void {
  let hasEnded = false;
  inFlight++;
  return () => {
    if (hasEnded) return;
    hasEnded = true;
    inFlight--;
    if (!inFlight) for (const waiter of [...waiters]) waiter();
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
  if (!inFlight) return Promise.resolve(true);
  const {promise, resolve} = Promise.withResolvers<boolean>();
  const settle = (isDone: boolean) => {
    clearTimeout(timer);
    waiters.delete(onIdle);
    resolve(isDone);
  };
  const onIdle = () => settle(true);
  const timer = setTimeout(() => settle(false), ms);
  waiters.add(onIdle);
  return promise;
}
