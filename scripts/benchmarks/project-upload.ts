/**
 * Times a 1 GB upload against plain HTTPS PUTs of the same hashed chunks over as many connections.
 *
 *   npm run bench -- project-upload [--megabytes 1000] [--rounds 5]
 *
 * The server discards what it receives, so that the sender is the bottleneck. Every upload runs in its own process.
 */
import {execFile} from "node:child_process";
import {once} from "node:events";
import {createServer} from "node:https";
import {loadavg} from "node:os";
import {join} from "node:path";
import {parseArgs, promisify} from "node:util";
import {makePrivateFolder, removePrivateFolder} from "#shared/files/plain-files.ts";
import {createExportedJob} from "#shell/project-upload/testing/exported-jobs.ts";
import {loadCertificate} from "#standins/service/http/certificate.ts";
import type {UploadFigures} from "./support/upload-run.ts";

const {values} = parseArgs({
  options: {megabytes: {type: "string", default: "1000"}, rounds: {type: "string", default: "5"}},
});
const BYTES = Number(values.megabytes) * 1e6;
const MIB = 1024 * 1024;

/** The default lanes with the smallest chunks, and the protocol's maximum of both. */
const SETTINGS = [
  {lanes: 2, chunkBytes: 5 * MIB},
  {lanes: 8, chunkBytes: 64 * MIB},
];

const folder = await makePrivateFolder("lumora-upload-bench-");
const certificate = await loadCertificate(folder);
let session = {};
let receivedBytes = 0;
const server = createServer({key: certificate.privateKey, cert: certificate.pem}, (request, response) => {
  const isChunk = request.method === "PUT";
  const bundle = {room: {id: "room"}, member: {}, token: ""};
  const status = request.url?.endsWith("/complete") ? {status: "committed", bundle} : {status: "receiving"};
  request.on("data", (slice: Buffer) => {
    if (isChunk) receivedBytes += slice.length;
  });
  request.on("end", () => response.end(JSON.stringify(isChunk ? {} : {...session, ...status})));
});

// Under load, a sender can be idle for longer than the default.
server.keepAliveTimeout = 0;

async function measure(...args: readonly (string | number)[]): Promise<UploadFigures> {
  receivedBytes = 0;
  const {stdout} = await promisify(execFile)(
    process.execPath,
    [join(import.meta.dirname, "support/upload-run.ts"), ...args.map(String)],
    {env: {...process.env, NODE_EXTRA_CA_CERTS: certificate.file}},
  );
  if (receivedBytes < BYTES) throw new Error(`Only ${receivedBytes} bytes arrived.`);
  return JSON.parse(stdout);
}

/** Prints one method's figures and returns its median speed in MB/s. */
function summarise(label: string, runs: readonly UploadFigures[]): number {
  const speeds = runs.map(run => BYTES / 1e6 / run.seconds).sort((a, b) => a - b);
  const median = speeds[Math.floor(speeds.length / 2)] ?? 0;
  const stalls = runs.map(run => `${run.stallMs.toFixed(0)} (${run.stallCpuMs.toFixed(0)})`).join(", ");
  const memory = (Math.max(...runs.map(run => run.addedBytes)) / MIB).toFixed(0);
  console.log(
    `  ${label.padEnd(14)} ${median.toFixed(0)} MB/s, memory +${memory} MiB, longest stalls (CPU time) ${stalls} ms`,
  );
  return median;
}

try {
  await once(server.listen(0, "127.0.0.1"), "listening");
  const serviceOrigin = `https://127.0.0.1:${Object(server.address()).port}`;
  const {directory, state} = await createExportedJob(folder, {historyBytes: BYTES, serviceOrigin});
  for (const {lanes, chunkBytes} of SETTINGS) {
    const parts = state.parts.map(part => ({
      ...part,
      chunks: Math.ceil(part.bytes / chunkBytes),
      receivedChunks: [],
    }));
    session = {uploadId: "up_benchmark", chunkBytes, maxConcurrentChunks: lanes, parts};
    const runs: Record<"plain" | "client", UploadFigures[]> = {plain: [], client: []};
    for (let round = 0; round < Number(values.rounds); round++)
      for (const method of ["plain", "client"] as const)
        runs[method].push(await measure(method, directory, lanes, chunkBytes));
    console.log(`${lanes} lanes of ${chunkBytes / MIB} MiB (load average ${loadavg()[0]?.toFixed(1)})`);
    const ratio = summarise("upload client", runs.client) / summarise("plain PUTs", runs.plain);
    console.log(`  ratio ${ratio.toFixed(2)} (targets: ratio at least 0.8, stalls at most 50 ms)`);
  }
} finally {
  server.close().closeAllConnections();
  await removePrivateFolder(folder);
}
