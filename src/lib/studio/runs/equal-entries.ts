const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null;

/** Whether two values would be the same JSON, whatever the order of their fields. */
export function isSameJson(a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (!isRecord(a) || !isRecord(b) || Array.isArray(a) !== Array.isArray(b)) return false;
  const names = Object.keys(a);
  return (
    names.length === Object.keys(b).length &&
    names.every(name => Object.hasOwn(b, name) && isSameJson(a[name], b[name]))
  );
}

/**
 * The new list with each entry that equals its old copy replaced by that copy, or the old list itself. The service
 * sends whole records; screens redraw only what has another identity.
 */
export function keepEqualEntries<T extends {readonly id: string}>(
  held: readonly T[],
  incoming: readonly T[],
): readonly T[] {
  const heldById = new Map(held.map(entry => [entry.id, entry]));
  const kept = incoming.map(entry => {
    const copy = heldById.get(entry.id);
    return copy && isSameJson(copy, entry) ? copy : entry;
  });
  return kept.length === held.length && kept.every((entry, index) => entry === held[index]) ? held : kept;
}
