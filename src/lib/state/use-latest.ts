import {useInsertionEffect, useRef} from "react";

/** A ref to the value of the last committed render, for stable callbacks that run outside effects. */
export function useLatest<Value>(value: Value): {readonly current: Value} {
  const ref = useRef(value);
  // Runs before all layout effects, including those of child components.
  useInsertionEffect(() => {
    ref.current = value;
  });
  return ref;
}
