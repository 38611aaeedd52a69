/** An injectable timer: runs the callback once after `ms` and returns a function that cancels it. */
export type Schedule = (callback: () => void, ms: number) => () => void;

export const scheduleOnce: Schedule = (callback, ms) => {
  const timer = setTimeout(callback, ms);
  return () => clearTimeout(timer);
};
