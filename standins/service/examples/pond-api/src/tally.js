/*
 * Keeps counts in memory under a key of day and species, such as `2026-04-01 mallard`, so a new
 * day starts at zero without a reset.
 */
import {SPECIES} from "./species.js";

/** Counts sightings per species and UTC day. */
export function createTally(now = () => new Date()) {
  const counts = new Map();
  const key = species => `${now().toISOString().slice(0, 10)} ${species}`;
  const count = species => counts.get(key(species)) ?? 0;

  return {
    add(species) {
      if (!SPECIES.includes(species)) throw new Error(`Unknown species: ${species}`);
      counts.set(key(species), count(species) + 1);
      return count(species);
    },
    today: () => Object.fromEntries(SPECIES.map(species => [species, count(species)])),
  };
}
