/**
 * One export, with the memory it took and for how long it held up its caller. The benchmark builds this file as the
 * shell is built, and runs it alone.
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
console.log(`  event loop held at most                ${(delay.max / 1e6).toFixed(0).padStart(7)} ms`);
console.log(`  memory before the export               ${megabytes(idle)}`);
console.log(`  memory at most                         ${megabytes(process.resourceUsage().maxRSS * 1024)}`);
