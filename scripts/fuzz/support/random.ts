/** A seeded, reproducible random source. */
export interface Random {
  /** An integer in [0, below). */
  number(below: number): number;
  pick<Item>(items: readonly Item[]): Item;
  /** True with probability 1 / `times`. */
  oneIn(times: number): boolean;
}

export function createRandom(seed: number): Random {
  let state = seed >>> 0;
  const number = (below: number) => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    // The quotient is below 1, so `below` itself is never returned: a mixed value of 2 ** 31 with
    // `below` 4 gives 2.
    return Math.floor((((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32) * below);
  };
  return {
    number,
    pick(items) {
      const item = items[number(items.length)];
      // For an empty list `number(0)` is 0, and there is no such item. An undefined item throws as
      // well.
      if (item === undefined) throw new Error("There is nothing to pick from.");
      return item;
    },
    oneIn: times => number(times) === 0,
  };
}
