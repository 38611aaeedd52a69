export interface ExpiringMapOptions {
  readonly ttlMs: number;
  readonly maxEntries: number;
  /** Called after an entry has timed out. */
  readonly onExpired: () => void;
}

/** A map with a TTL. Evicts the least recently written entry when full. */
export function createExpiringMap<Value>({ttlMs, maxEntries, onExpired}: ExpiringMapOptions) {
  const entries = new Map<string, {readonly value: Value; readonly timer: ReturnType<typeof setTimeout>}>();

  const remove = (id: string): boolean => {
    clearTimeout(entries.get(id)?.timer);
    return entries.delete(id);
  };

  return {
    get: (id: string): Value | undefined => entries.get(id)?.value,
    ids: (): readonly string[] => [...entries.keys()],
    remove,
    put(id: string, value: Value): void {
      remove(id);
      const [leastRecent] = entries.keys();
      if (entries.size >= maxEntries && leastRecent !== undefined) remove(leastRecent);
      const timer = setTimeout(() => {
        entries.delete(id);
        onExpired();
      }, ttlMs);
      entries.set(id, {value, timer});
    },
  };
}
