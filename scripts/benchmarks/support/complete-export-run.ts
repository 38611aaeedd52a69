/**
 * Runs one export and reports its peak memory and event loop delay. The benchmark bundles this file like the
 * shell and runs it in its own process.
 */
import {monitorEventLoopDelay} from "node:perf_hooks";
import {createFullProjectExport} from "#shell/complete-export/complete-export.ts";

const [repository = "", outputDirectory = ""] = process.argv.slice(2);
const megabytes = (bytes: number) => `${(bytes / 1e6).toFixed(0).padStart(7)} MB`;

const idle = process.memoryUsage().rss;
const delay = monitorEventLoopDelay({resolution: 1});
delay.enable();
await createFullProjectExport(repository, {outputDirectory, onProgress: () => {}});
delay.disable();
console.log(`  event loop stalled for at most         ${(delay.max / 1e6).toFixed(0).padStart(7)} ms`);
console.log(`  memory before the export               ${megabytes(idle)}`);
console.log(`  peak memory                            ${megabytes(process.resourceUsage().maxRSS * 1024)}`);
