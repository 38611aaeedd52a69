/** Uploads one exported job in this process, with the upload client or with plain PUTs, and prints the figures. */
import {createHash} from "node:crypto";
import {once} from "node:events";
import {open} from "node:fs/promises";
import {Agent, request} from "node:https";
import {join} from "node:path";
import {monitorEventLoopDelay} from "node:perf_hooks";
import {createProjectUploadClient} from "#shell/project-upload/client/upload-client.ts";
import {readImportState} from "#shell/project-upload/jobs/job-files.ts";

export interface UploadFigures {
  readonly seconds: number;
  readonly stallMs: number;
  /** The longest stall in main-thread CPU time, which leaves out waiting for a core on a busy machine. */
  readonly stallCpuMs: number;
  /** Peak resident memory, less what the process used before the upload. */
  readonly addedBytes: number;
}

const PLAIN_WRITE_BYTES = 256 * 1024;

const [method, directory = "", lanesText, chunkText] = process.argv.slice(2);
const lanes = Number(lanesText);
const chunkBytes = Number(chunkText);
const state = await readImportState(directory);
if (!state) throw new Error("The job has no state.");

const withClient = async () => {
  const client = createProjectUploadClient({
    serviceUrl: state.serviceOrigin,
    getToken: () => "token",
    concurrency: lanes,
  });
  const result = await client.runUpload({directory, state: {...state, upload: null}}, {onProgress: () => {}});
  if (!result.ok) throw new Error(result.error.message);
};

/** Reads each chunk into a reused buffer, hashes it and streams it. One large write is slower: TLS copies it whole. */
const withPlainPuts = async () => {
  const agent = new Agent({keepAlive: true});
  await using file = await open(join(directory, "history.bundle"));
  let next = 0;
  async function runLane(): Promise<void> {
    const buffer = Buffer.allocUnsafeSlow(chunkBytes);
    for (;;) {
      const {bytesRead} = await file.read(buffer, 0, chunkBytes, next++ * chunkBytes);
      if (bytesRead === 0) return;
      const body = buffer.subarray(0, bytesRead);
      const headers = {
        "content-length": bytesRead,
        "x-tobble-chunk-sha256": createHash("sha256").update(body).digest("hex"),
      };
      const put = request(`${state?.serviceOrigin}/chunk`, {method: "PUT", agent, headers});
      const responded = once(put, "response");
      for (let offset = 0; offset < bytesRead; offset += PLAIN_WRITE_BYTES)
        await new Promise(flushed => put.write(body.subarray(offset, offset + PLAIN_WRITE_BYTES), flushed));
      put.end();
      const [response] = await responded;
      await once(response.resume(), "end");
    }
  }
  await Promise.all(Array.from({length: lanes}, runLane));
};

function threadCpuMs(): number {
  const {user, system} = process.threadCpuUsage();
  return (user + system) / 1000;
}

// Sampled, because `maxRSS` starts at the parent's peak.
const idleBytes = process.memoryUsage.rss();
let peakBytes = idleBytes;
let lastCpuMs = threadCpuMs();
let stallCpuMs = 0;
setInterval(() => {
  const cpuMs = threadCpuMs();
  stallCpuMs = Math.max(stallCpuMs, cpuMs - lastCpuMs);
  lastCpuMs = cpuMs;
  peakBytes = Math.max(peakBytes, process.memoryUsage.rss());
}, 2);
const delay = monitorEventLoopDelay({resolution: 1});
delay.enable();
const start = performance.now();
await (method === "client" ? withClient() : withPlainPuts());
const figures: UploadFigures = {
  seconds: (performance.now() - start) / 1000,
  stallMs: delay.max / 1e6,
  stallCpuMs,
  addedBytes: peakBytes - idleBytes,
};
console.log(JSON.stringify(figures));
process.exit();
