import {useEffect, useState} from "react";

/** The current time, updated every `tickMs` while `enabled`. */
export function useNow(enabled: boolean, tickMs = 1000): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!enabled) return;
    setNow(Date.now());
    const timer = setInterval(() => setNow(Date.now()), tickMs);
    return () => clearInterval(timer);
  }, [enabled, tickMs]);
  return now;
}
