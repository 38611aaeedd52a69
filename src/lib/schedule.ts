/** Runs the callback once after the delay. Returns a cancel function. */
export type Schedule = (callback: () => void, ms: number) => () => void;

export const scheduleOnce: Schedule = (callback, ms) => {
  const timer = setTimeout(callback, ms);
  return () => clearTimeout(timer);
};
