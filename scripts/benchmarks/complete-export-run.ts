/** One export, with the memory it took. The benchmark builds this file as the shell is built, and runs it alone. */
import {createFullProjectExport} from "../../shell/complete-export/complete-export.ts";

const [repository = "", outputDirectory = ""] = process.argv.slice(2);
const megabytes = (bytes: number) => `${(bytes / 1e6).toFixed(0).padStart(7)} MB`;

const idle = process.memoryUsage().rss;
await createFullProjectExport(repository, {outputDirectory, onProgress: () => {}});
console.log(`  memory before the export               ${megabytes(idle)}`);
console.log(`  memory at most                         ${megabytes(process.resourceUsage().maxRSS * 1024)}`);
