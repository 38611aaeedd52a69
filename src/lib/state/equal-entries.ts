export const sameEntries = <T>(a: readonly T[], b: readonly T[]): boolean =>
  a.length === b.length && a.every((entry, index) => entry === b[index]);

const isRecord = (value: unknown): value is Readonly<Record<string, unknown>> =>
  typeof value === "object" && value !== null;

/** Deep JSON equality, ignoring key order. */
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
 * Structural sharing: reuses each old entry that equals its new copy, and the old list if all do. The service sends
 * whole records, and components re-render on a change of identity.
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
  return sameEntries(kept, held) ? held : kept;
}
