import {useEffect, useRef, useState} from "react";

/** Follows a value, but changes at most once per interval. A single change shows at once, and the last one always. */
export function useThrottled<Value>(value: Value, intervalMs: number): Value {
  const [shown, setShown] = useState(() => value);
  const changedAt = useRef(Number.NEGATIVE_INFINITY);
  useEffect(() => {
    if (Object.is(value, shown)) return;
    const show = () => {
      changedAt.current = performance.now();
      setShown(() => value);
    };
    const timer = setTimeout(show, changedAt.current + intervalMs - performance.now());
    return () => clearTimeout(timer);
  }, [value, shown, intervalMs]);
  return shown;
}
