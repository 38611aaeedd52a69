/**
 * Lists the species that the tally accepts and reports on.
 */
export const SPECIES = ["mallard", "marsh-frog", "emperor-dragonfly", "grey-heron"];
