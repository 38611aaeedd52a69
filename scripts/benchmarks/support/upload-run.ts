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
  /** Peak resident memory, less what the process used before the upload. */
  readonly addedBytes: number;
}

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

/** Reads each chunk into a reused buffer, hashes it and sends it in one write. */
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
      const headers = {"x-tobble-chunk-sha256": createHash("sha256").update(body).digest("hex")};
      const put = request(`${state?.serviceOrigin}/chunk`, {method: "PUT", agent, headers}).end(body);
      const [response] = await once(put, "response");
      await once(response.resume(), "end");
    }
  }
  await Promise.all(Array.from({length: lanes}, runLane));
};

const idleBytes = process.memoryUsage().rss;
const delay = monitorEventLoopDelay({resolution: 1});
delay.enable();
const start = performance.now();
await (method === "client" ? withClient() : withPlainPuts());
const figures: UploadFigures = {
  seconds: (performance.now() - start) / 1000,
  stallMs: delay.max / 1e6,
  addedBytes: process.resourceUsage().maxRSS * 1024 - idleBytes,
};
console.log(JSON.stringify(figures));
process.exit();
