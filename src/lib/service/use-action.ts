import {useCallback, useInsertionEffect, useRef, useState} from "react";
import {useLatest} from "../state/use-latest.ts";
import {errorText} from "./api.ts";

export interface ActionOptions<Result> {
  /** Skipped when the component has unmounted meanwhile. */
  readonly onSuccess?: (result: Result) => void;
  /** Turns a failure into the text of `error`; "" shows nothing. Defaults to `errorText`. */
  readonly describeError?: (error: unknown) => string;
}

export interface Action<Args extends readonly unknown[]> {
  /**
   * Stable, and ignored while a run is pending. Never rejects: resolves to true when the action succeeded and the
   * component is still mounted.
   */
  readonly run: (...args: Args) => Promise<boolean>;
  readonly pending: boolean;
  /** Why the last run failed, or "". The next run clears it. */
  readonly error: string;
  readonly clearError: () => void;
}

/** Tracks an async operation that the user triggers, such as a button that calls the service. */
export function useAction<Args extends readonly unknown[], Result>(
  action: (...args: Args) => Promise<Result>,
  options: ActionOptions<Result> = {},
): Action<Args> {
  const [pending, setPending] = useState(false);
  const [error, setError] = useState("");
  const latest = useLatest({...options, action});
  // State would miss a second click that arrives before the next render.
  const isRunning = useRef(false);
  const isMounted = useRef(true);

  // An insertion effect, because Suspense also cleans up layout effects when it merely hides a component.
  useInsertionEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);

  const run = useCallback(
    async (...args: Args) => {
      if (isRunning.current) return false;
      isRunning.current = true;
      setPending(true);
      setError("");
      try {
        const result = await latest.current.action(...args);
        if (!isMounted.current) return false;
        latest.current.onSuccess?.(result);
        return true;
      } catch (failure) {
        if (isMounted.current) setError((latest.current.describeError ?? errorText)(failure));
        return false;
      } finally {
        isRunning.current = false;
        setPending(false);
      }
    },
    [latest],
  );

  const clearError = useCallback(() => setError(""), []);
  return {run, pending, error, clearError};
}
