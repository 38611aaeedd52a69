import {monitorEventLoopDelay} from "node:perf_hooks";
import {setTimeout as sleep} from "node:timers/promises";

/** Does some work and tells how long it took, and for how long it held up the event loop at most. */
export async function timed<Answer>(what: string, work: () => Promise<Answer>): Promise<Answer> {
  const delay = monitorEventLoopDelay({resolution: 1});
  delay.enable();
  const start = performance.now();
  const answer = await work();
  const seconds = (performance.now() - start) / 1000;
  // A hold at the very end shows only once the loop goes on.
  await sleep(10);
  delay.disable();
  const hold = (delay.max / 1e6).toFixed(0);
  console.log(
    `  ${what.padEnd(44)} ${seconds.toFixed(2).padStart(6)} s   longest hold ${hold.padStart(3)} ms`,
  );
  return answer;
}
