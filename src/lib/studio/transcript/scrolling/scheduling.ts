/** Under constant load, deferred work still advances this often. */
const IDLE_TIMEOUT_MS = 500;

/** Calls back two animation frames from now. Returns a cancel function. */
export function afterNextPaint(callback: () => void): () => void {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(callback);
  });
  return () => cancelAnimationFrame(frame);
}

const idleTasks: (() => void)[] = [];
let isScheduled = false;

function scheduleIdleTask(): void {
  if (isScheduled || idleTasks.length === 0) return;
  isScheduled = true;
  const runNext = () => {
    isScheduled = false;
    idleTasks.pop()?.();
    scheduleIdleTask();
  };
  // Safari has no idle callbacks.
  if (typeof requestIdleCallback === "function") requestIdleCallback(runNext, {timeout: IDLE_TIMEOUT_MS});
  else afterNextPaint(runNext);
}

/** Runs one task per idle period, the most recently queued first. Returns a cancel function. */
export function queueIdleTask(task: () => void): () => void {
  idleTasks.push(task);
  scheduleIdleTask();
  return () => {
    const index = idleTasks.indexOf(task);
    if (index >= 0) idleTasks.splice(index, 1);
  };
}
