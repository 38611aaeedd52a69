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
  /** How many matching requests pass unaffected first. Default: 0. */
  readonly skip?: number;
  /** How many requests are affected; may be Infinity. Default: 1. */
  readonly times?: number;
  /** Runs, and is awaited, before the request is handled. */
  readonly run?: () => unknown;
  /** Delays handling until the promise settles, or by this many milliseconds. */
  readonly delay?: Promise<unknown> | number;
  /** Sends this response without running the route. */
  readonly respond?: {
    readonly status: number;
    readonly headers?: Readonly<Record<string, string>>;
    readonly body?: unknown;
  };
  /** Ends the request without a response, before or after the route runs. */
  readonly disconnect?: "before" | "after";
}

const MAX_LOGGED_REQUESTS = 1000;

export type RequestLog = ReturnType<typeof createRequestLog>;

export function createRequestLog() {
  const requests: RecordedRequest[] = [];
  let faults: {method: string; path: RegExp; fault: Fault; matches: number}[] = [];

  return {
    requests,

    /**
     * Applies `fault` to the next matching request. The path includes "/api" and the query. Returns a function that
     * lifts the fault.
     */
    injectFault(method: string, path: RegExp, fault: Fault): () => void {
      const entry = {method, path, fault, matches: 0};
      faults.push(entry);
      return () => {
        faults = faults.filter(other => other !== entry);
      };
    },

    record(request: RecordedRequest): void {
      requests.push(request);
      if (requests.length > MAX_LOGGED_REQUESTS) requests.shift();
    },

    async takeFault({method, path}: RecordedRequest): Promise<Fault | undefined> {
      const fault = faults.find(entry => {
        if (entry.method !== method || !entry.path.test(path)) return false;
        const {skip = 0, times = 1} = entry.fault;
        entry.matches += 1;
        return entry.matches > skip && entry.matches <= skip + times;
      })?.fault;
      await fault?.run?.();
      const delay = fault?.delay;
      await (typeof delay === "number" ? sleep(delay) : delay);
      return fault;
    },
  };
}
