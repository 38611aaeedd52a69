import type {Random} from "./random.ts";

/** Overwrites, inserts, deletes or repeats a few bytes at a random position, or truncates there. */
export function mutateBytes(random: Random, bytes: Uint8Array): Buffer {
  const position = random.number(bytes.length + 1);
  const length = random.number(4) + 1;
  const [front, back] = [bytes.subarray(0, position), bytes.subarray(position)];
  const noise = Uint8Array.from({length}, () => random.number(256));
  return Buffer.concat(
    random.pick([
      [front, noise.subarray(0, 1), back.subarray(1)],
      [front, noise, back.subarray(length)],
      [front, noise, back],
      [front, back.subarray(length)],
      [front, back.subarray(0, 30), back],
      [front, bytes.subarray(random.number(bytes.length + 1)).subarray(0, 30), back],
      [front],
    ]),
  );
}
