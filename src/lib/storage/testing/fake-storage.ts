/** An in-memory `Storage`. While full, writes throw and removals still work. */
export function createTestStorage(entries: Readonly<Record<string, string>> = {}) {
  // Returned next to the area, so a test can inspect entries or change them without going through
  // `setItem`.
  const values = new Map(Object.entries(entries));
  let isFull = false;
  const area: Storage = {
    get length() {
      return values.size;
    },
    key: index => [...values.keys()][index] ?? null,
    getItem: key => values.get(key) ?? null,
    setItem(key, value) {
      // Throws before the map is touched, so an older value stays under the key.
      if (isFull) throw new DOMException("The quota has been exceeded.", "QuotaExceededError");
      values.set(key, value);
    },
    removeItem: key => void values.delete(key),
    clear: () => values.clear(),
  };
  return {
    area,
    values,
    setFull(value: boolean): void {
      isFull = value;
    },
  };
}
