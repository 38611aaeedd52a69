import {fieldOf, isNonArrayObject, listOf} from "#shared/service/fields.ts";
import {delay} from "#src/lib/delay.ts";

const BATCH_WINDOW_MS = 30;
const IDS_PER_REQUEST = 50;
const RETRY_DELAYS_MS = [1_500, 4_000];

/** Calls the service with the given account's token. */
export type TraceRequest = (path: string, token: string) => Promise<unknown>;

/** The service's summary of one run. Consumers validate the fields they display. */
export type RunTraceSummary = object;

interface Batch {
  readonly token: string;
  readonly ids: Set<string>;
  readonly done: Promise<void>;
}

interface RunTracesOptions {
  readonly wait?: (ms: number) => Promise<void>;
}

/** Loads run traces for service operators. Requests are batched and cached, and failures are silent. */
export function createRunTraces({wait = delay}: RunTracesOptions = {}) {
  const access = new Map<string, Promise<boolean>>();
  const runTraceSummaryCache = new Map<string, RunTraceSummary | undefined>();
  let runTraceBatch: Batch | undefined;

  const lookUp = async (ids: readonly string[], token: string, get: TraceRequest) => {
    const response = await get(`/operator/run-traces?ids=${ids.map(encodeURIComponent).join(",")}`, token);
    const traces = listOf(response, "traces");
    for (const id of ids) {
      const summary = fieldOf(
        traces.find(trace => fieldOf(trace, "runId") === id),
        "summary",
      );
      runTraceSummaryCache.set(id, isNonArrayObject(summary) ? summary : undefined);
    }
  };

  const openBatch = (token: string, get: TraceRequest): Batch => {
    const ids = new Set<string>();
    const run = async () => {
      await wait(BATCH_WINDOW_MS);
      if (runTraceBatch === batch) runTraceBatch = undefined;
      const all = [...ids];
      for (let start = 0; start < all.length; start += IDS_PER_REQUEST)
        await lookUp(all.slice(start, start + IDS_PER_REQUEST), token, get).catch(() => undefined);
    };
    const batch: Batch = {token, ids, done: run()};
    return batch;
  };

  const loadRunTraceSummaries = (ids: Iterable<string>, token: string, get: TraceRequest): Promise<void> => {
    if (runTraceBatch?.token !== token) runTraceBatch = openBatch(token, get);
    for (const id of ids) runTraceBatch.ids.add(id);
    return runTraceBatch.done;
  };

  return {
    /** Whether the account may see run traces; cached per token. */
    operatorAccess(token: string, get: TraceRequest): Promise<boolean> {
      const cached = access.get(token);
      if (cached) return cached;
      const request = get("/account/operator", token).then(
        response => fieldOf(response, "traces") === true,
        () => false,
      );
      access.set(token, request);
      return request;
    },

    loadRunTraceSummaries,

    /** One run's summary. `retry` is for a run that has just ended, whose trace may not be written yet. */
    async runTraceSummary(
      runId: string,
      token: string,
      get: TraceRequest,
      retry = false,
    ): Promise<RunTraceSummary | undefined> {
      if (!retry && runTraceSummaryCache.has(runId)) return runTraceSummaryCache.get(runId);
      for (const ms of retry ? RETRY_DELAYS_MS : [0]) {
        if (ms) await wait(ms);
        runTraceSummaryCache.delete(runId);
        await loadRunTraceSummaries([runId], token, get);
        const summary = runTraceSummaryCache.get(runId);
        if (summary) return summary;
      }
      return runTraceSummaryCache.get(runId);
    },
  };
}

export const {operatorAccess, loadRunTraceSummaries, runTraceSummary} = createRunTraces();
