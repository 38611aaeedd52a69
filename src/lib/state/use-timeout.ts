import {useEffect, useEffectEvent} from "react";

/** Calls `callback` once `trigger` has stayed truthy and unchanged for `ms`. */
export function useTimeout(trigger: unknown, ms: number, callback: () => void): void {
  const onTimeout = useEffectEvent(callback);
  useEffect(() => {
    if (!trigger) return;
    const timer = setTimeout(() => onTimeout(), ms);
    return () => clearTimeout(timer);
  }, [trigger, ms]);
}
