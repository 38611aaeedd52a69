import {monitorEventLoopDelay} from "node:perf_hooks";
import {setTimeout as sleep} from "node:timers/promises";

/** Prints how long `work` took and its longest event loop stall. */
export async function timed<Result>(label: string, work: () => Promise<Result>): Promise<Result> {
  const delay = monitorEventLoopDelay({resolution: 1});
  delay.enable();
  const start = performance.now();
  const result = await work();
  const seconds = (performance.now() - start) / 1000;
  // A stall at the very end is only recorded on the next tick of the monitor.
  await sleep(10);
  delay.disable();
  const stall = (delay.max / 1e6).toFixed(0);
  console.log(
    `  ${label.padEnd(44)} ${seconds.toFixed(2).padStart(6)} s   max stall ${stall.padStart(3)} ms`,
  );
  return result;
}
