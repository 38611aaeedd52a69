import {setTimeout as sleep} from "node:timers/promises";

/** A request as the service saw it. */
export interface RecordedRequest {
  readonly method: string;
  /** The path with its query, "/api" included. */
  readonly path: string;
  readonly headers: Readonly<Record<string, string | string[] | undefined>>;
  /** The body as JSON, decrypted where it came encrypted; absent when no route read it. */
  body?: unknown;
  /** Absent until the request was answered. */
  status?: number;
}

/** What happens to the next fitting request in place of, or around, its ordinary handling. */
export interface Disturbance {
  /** Held back until this settles, or for this many milliseconds. */
  readonly wait?: Promise<unknown> | number;
  /** Answered with this instead of being carried out. */
  readonly answer?: {readonly status: number; readonly body?: unknown};
  /** The connection breaks: before anything was done, or after it was done and before the answer. */
  readonly breakOff?: "before" | "after";
}

const KEPT_REQUESTS = 1000;

export type RequestLog = ReturnType<typeof createRequestLog>;

export function createRequestLog() {
  const requests: RecordedRequest[] = [];
  const disturbances: {method: string; path: RegExp; disturbance: Disturbance}[] = [];

  return {
    requests,

    /** Disturbs the next request of this method whose path (with "/api" and query) fits; once. */
    disturbNext(method: string, path: RegExp, disturbance: Disturbance): void {
      disturbances.push({method, path, disturbance});
    },

    record(request: RecordedRequest): void {
      requests.push(request);
      if (requests.length > KEPT_REQUESTS) requests.shift();
    },

    async disturbanceFor({method, path}: RecordedRequest): Promise<Disturbance | undefined> {
      const index = disturbances.findIndex(entry => entry.method === method && entry.path.test(path));
      const disturbance = index < 0 ? undefined : disturbances.splice(index, 1)[0]?.disturbance;
      const wait = disturbance?.wait;
      await (typeof wait === "number" ? sleep(wait) : wait);
      return disturbance;
    },
  };
}
