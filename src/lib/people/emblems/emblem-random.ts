/** A well-mixed, deterministic 32-bit string hash. */
export function seedHash(text: string): number {
  let first = 0xdeadbeef;
  let second = 0x41c6ce57;
  for (let index = 0; index < text.length; index++) {
    const unit = text.charCodeAt(index);
    first = Math.imul(first ^ unit, 0x9e3779b1);
    second = Math.imul(second ^ unit, 0x5f356495);
  }
  return (
    (Math.imul(first ^ (first >>> 16), 0x85ebca6b) ^ Math.imul(second ^ (second >>> 13), 0xc2b2ae35)) >>> 0
  );
}

export type EmblemRandom = {
  /** A number in [0, 1). */
  next(): number;
  /** An integer from lo to hi, inclusive. */
  int(lo: number, hi: number): number;
  pick<Item>(list: readonly Item[]): Item;
};

/** The seeded PRNG behind an emblem. Every method consumes exactly one number. */
export function createEmblemRandom(seed: string): EmblemRandom {
  let state = seedHash(`cube:v1:${seed}`);
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
  return {
    next,
    int: (lo, hi) => lo + Math.floor(next() * (hi - lo + 1)),
    pick: <Item>(list: readonly Item[]) => {
      const item = list[Math.floor(next() * list.length)];
      if (item === undefined) throw new RangeError("There is nothing to pick from.");
      return item;
    },
  };
}
