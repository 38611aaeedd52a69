import {type ProjectUploadState, parseUploadState} from "#shared/complete-copy/upload-protocol.ts";
import {fieldOf} from "#shared/service/fields.ts";
import {singleFlight} from "#shared/single-flight.ts";
import {continueFrom, stop, UploadInterrupt} from "../upload-control.ts";
import type {Chunk} from "./chunk-ledger.ts";
import type {DecodedResponse} from "./http-exchange.ts";
import {isSessionGone, reasonOf} from "./responses.ts";
import type {RunContext} from "./run-context.ts";
import {transportFailure} from "./upload-retry.ts";

/** Sends every chunk that the service lacks over parallel lanes. Throws the first failure of any lane. */
export async function uploadMissing(run: RunContext, state: ProjectUploadState): Promise<void> {
  const {ledger, retry} = run;
  const queue = ledger.missingChunks();
  if (queue.length === 0) return;
  await run.setStage("uploading");

  // A failed lane ends the other lanes' waits but not their requests, so chunks in flight still count.
  const failure = new AbortController();
  const passSignal = AbortSignal.any([run.signal, failure.signal]);

  /** Lanes that lose their connections together share one state request. */
  const refreshReceived = singleFlight(async () => {
    const current = await run.fetchState(passSignal);
    if (current.status !== "receiving") throw new UploadInterrupt(continueFrom(current));
    await run.adoptState(current, {merge: true});
  });

  /** Returns null if the connection dropped. */
  async function putChunk(chunk: Chunk, lane: number): Promise<DecodedResponse | null> {
    const credentials = run.credentials();
    const content = await run.reader.readChunk(chunk, lane);
    const onBytes = (bytes: number) => {
      ledger.addFlushed(chunk, bytes);
      run.emitProgress();
    };
    return await run.routes
      .chunk(run.uploadId(), content, {...credentials, onBytes})
      .catch(error => transportFailure(error, run.signal))
      .finally(() => ledger.endAttempt(chunk));
  }

  async function sendChunk(chunk: Chunk, lane: number): Promise<void> {
    let checksumFailures = 0;
    for (;;) {
      const response = await putChunk(chunk, lane);
      if (!response) {
        await retry.chunkDropped(passSignal);
        // The chunk may have arrived before the connection dropped.
        await refreshReceived();
        if (ledger.isReceived(chunk)) return retry.chunkStored();
      } else if (response.status === 200) {
        run.succeeded();
        retry.chunkStored();
        ledger.markReceived(chunk);
        return run.emitProgress();
      } else if (response.status === 400 && reasonOf(response) === "CHUNK_CHECKSUM") {
        checksumFailures += 1;
        if (checksumFailures >= run.policy.checksumRetries) stop("INTEGRITY");
      } else await handleRejection(response);
    }
  }

  /** Returns if the chunk should be sent again. */
  async function handleRejection(response: DecodedResponse): Promise<void> {
    const {status, retryAfterMs} = response;
    const reason = reasonOf(response);
    if (isSessionGone(response)) throw new UploadInterrupt({kind: "session-lost"});
    if (status === 409 && reason === "CHUNK_IN_PROGRESS")
      return await retry.retryWait(passSignal, retryAfterMs);
    if (status === 409 && reason === "CHUNK_CONFLICT") stop("INTEGRITY");
    if (status !== 409 && status !== 423) return await run.waitOrStop(response, passSignal);
    const current = parseUploadState(fieldOf(response.body, "state"));
    if (!current || current.status === "receiving") await retry.stalled(passSignal, retryAfterMs);
    throw new UploadInterrupt(continueFrom(current));
  }

  async function runLane(lane: number): Promise<void> {
    try {
      for (let chunk = queue.shift(); chunk && !failure.signal.aborted; chunk = queue.shift())
        await sendChunk(chunk, lane);
    } catch (error) {
      failure.abort(error);
    }
  }

  const lanes = Math.min(run.concurrency, state.maxConcurrentChunks, queue.length);
  await Promise.all(Array.from({length: lanes}, (_, lane) => runLane(lane)));
  failure.signal.throwIfAborted();
}
