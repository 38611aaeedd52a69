/** A slot for one request at a time: starting the next aborts the previous. */
export function createLatestRequest() {
  let controller: AbortController | undefined;
  return {
    abort: (): void => controller?.abort(),
    next(): AbortSignal {
      controller?.abort();
      controller = new AbortController();
      return controller.signal;
    },
  };
}
