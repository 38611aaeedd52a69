/*
 * Attaches a DOM listener in an effect and removes it on unmount or when the target, type or
 * options change. The callback is read through an effect event, so a new `listener` on each render
 * does not attach again.
 */
import {useEffect, useEffectEvent} from "react";

export interface ListenerOptions {
  /** Nothing is attached while false. */
  readonly enabled?: boolean;
  readonly capture?: boolean;
  readonly passive?: boolean;
}

/** Listens while mounted. Always calls the latest `listener`, so it needs no memoization. */
export function useEventListener<Type extends keyof WindowEventMap>(
  target: Window,
  type: Type,
  listener: (event: WindowEventMap[Type]) => void,
  options?: ListenerOptions,
): void;
export function useEventListener<Type extends keyof DocumentEventMap>(
  target: Document,
  type: Type,
  listener: (event: DocumentEventMap[Type]) => void,
  options?: ListenerOptions,
): void;
export function useEventListener(
  target: EventTarget | null | undefined,
  type: string,
  listener: (event: Event) => void,
  options?: ListenerOptions,
): void;
export function useEventListener(
  target: EventTarget | null | undefined,
  type: string,
  listener: (event: Event) => void,
  {enabled = true, capture, passive}: ListenerOptions = {},
): void {
  const onEvent = useEffectEvent(listener);
  useEffect(() => {
    if (!enabled || !target) return;
    // Adding and removing must receive the same function, so each effect run keeps its own
    // wrapper.
    const handle = (event: Event) => onEvent(event);
    target.addEventListener(type, handle, {capture, passive});
    // The browser matches listeners by type, function and `capture`; `passive` plays no part in
    // removal.
    return () => target.removeEventListener(type, handle, {capture});
  }, [target, type, enabled, capture, passive]);
}
