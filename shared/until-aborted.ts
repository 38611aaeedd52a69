/** Stops waiting for work that cannot be cancelled itself. */
export function untilAborted<Result>(work: Promise<Result>, signal: AbortSignal): Promise<Result> {
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(signal.reason);
    if (signal.aborted) onAbort();
    signal.addEventListener("abort", onAbort, {once: true});
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", onAbort));
  });
}
