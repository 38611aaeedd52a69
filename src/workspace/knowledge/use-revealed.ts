import {useEffect, useState} from "react";

const BATCH_SIZE = 50;

/** The start of a list, growing by one batch per frame, so that thousands of rows never mount in one task. */
export function useRevealed<Item>(items: readonly Item[]): readonly Item[] {
  const [count, setCount] = useState(BATCH_SIZE);
  const {length} = items;
  useEffect(() => {
    // Shrinks with the list, or the next long list would mount at once.
    const next = Math.min(count, length) + BATCH_SIZE;
    if (next === count) return;
    const frame = requestAnimationFrame(() => setCount(next));
    return () => cancelAnimationFrame(frame);
  }, [count, length]);
  return items.slice(0, count);
}
