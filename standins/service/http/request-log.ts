import {setTimeout as sleep} from "node:timers/promises";

export interface RecordedRequest {
  readonly method: string;
  /** The path with its query, "/api" included. */
  readonly path: string;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  /** The parsed body, decrypted if necessary; absent if no route read it. */
  body?: unknown;
  /** Absent until the response is sent. */
  status?: number;
}

/** A simulated network or server failure. */
export interface Fault {
  /** Delays handling until the promise settles, or by this many milliseconds. */
  readonly delay?: Promise<unknown> | number;
  /** Sends this response without running the route. */
  readonly respond?: {readonly status: number; readonly body?: unknown};
  /** Destroys the socket before the route runs, or after it has run but before the response. */
  readonly disconnect?: "before" | "after";
}

const MAX_LOGGED_REQUESTS = 1000;

export type RequestLog = ReturnType<typeof createRequestLog>;

export function createRequestLog() {
  const requests: RecordedRequest[] = [];
  const faults: {method: string; path: RegExp; fault: Fault}[] = [];

  return {
    requests,

    /** Applies `fault` once, to the next matching request. The path includes "/api" and the query. */
    injectFault(method: string, path: RegExp, fault: Fault): void {
      faults.push({method, path, fault});
    },

    record(request: RecordedRequest): void {
      requests.push(request);
      if (requests.length > MAX_LOGGED_REQUESTS) requests.shift();
    },

    async takeFault({method, path}: RecordedRequest): Promise<Fault | undefined> {
      const index = faults.findIndex(entry => entry.method === method && entry.path.test(path));
      const fault = index < 0 ? undefined : faults.splice(index, 1)[0]?.fault;
      const delay = fault?.delay;
      await (typeof delay === "number" ? sleep(delay) : delay);
      return fault;
    },
  };
}
