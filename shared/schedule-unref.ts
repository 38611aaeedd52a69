import type {Schedule} from "./schedule.ts";

/** A timer that does not keep the main process alive. */
export const scheduleUnref: Schedule = (callback, ms) => {
  const timer = setTimeout(callback, ms).unref();
  return () => clearTimeout(timer);
};
