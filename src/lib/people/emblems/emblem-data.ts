import {capitalize} from "#src/lib/text/text-limits.ts";

/**
 * The parts of an emblem. The generator picks by index, so sorting, inserting or removing entries changes the emblems
 * of existing projects.
 */

export type Cell = {readonly x: number; readonly y: number};
export type EmblemBackground = {readonly name: string; readonly color: string};
export type EmblemGround = {readonly id: string; readonly name: string};
export type EmblemDecorItem = {readonly id: string; readonly name: string; readonly swing: boolean};
export type EmblemSwimmer = {readonly id: string; readonly name: string; readonly stable: boolean};

export const EMBLEM_SCENE_SIZE = {width: 350, height: 400} as const;
export const EMBLEM_CELL_PX = 25;

export const EMBLEM_BACKGROUNDS: readonly EmblemBackground[] = [
  {name: "Indigo", color: "#643188"},
  {name: "Mint", color: "#5EDBC4"},
  {name: "Eggplant", color: "#C594FF"},
  {name: "Grass", color: "#CCE675"},
  {name: "Banana", color: "#FFFBC1"},
  {name: "Taffy", color: "#FF7B99"},
  {name: "Peach", color: "#FFB896"},
  {name: "Cornflower", color: "#8081FF"},
  {name: "Sky", color: "#81D8FF"},
];

export const EMBLEM_GROUNDS: readonly EmblemGround[] = [
  {id: "ground-beige-sand", name: "Beige Sand"},
  {id: "ground-grass", name: "Grass"},
  {id: "ground-white-sand", name: "White Sand"},
  {id: "ground-yellow-sand", name: "Yellow Sand"},
];

export const EMBLEM_WATERS: readonly string[] = ["Still", "Bubbly", "Sparkling"];

const STILL_ITEMS =
  "anchor beer-cap big-rock bone bottle bunny-ears-cactus compass cone cotton-swab devil-ivy dice tobble " +
  "glass-pearl gold-toilet-paper grass huge-rock life-saver lock log medium-rock mini-moss " +
  "mini-saguaro-cactus moss mug orange-shell parodia-cactus pencil plunger pool-ball red-shell " +
  "saguaro-cactus small-rock starfish surfboard teal-pearl toilet-paper toothbrush white-shell wide-grass " +
  "yellow-pearl";

const SWAYING_PLANTS =
  "amazon-sword kelp mini-monstera mini-sprout monstera orange-kelp orange-tulip purple-algae purple-kelp " +
  "purple-orchid purple-tulip red-algae red-cyclamen red-kelp red-orchid red-tulip seaweed snake-plant sprout " +
  "sunflower white-cyclamen white-orchid yellow-algae yellow-tulip";

const SWIMMERS =
  "baby-shark brown-angelfish brown-guppy clownfish golden-goldfish goldfish neon-tetra orange-discus " +
  "orange-koi orange-oscar purple-angelfish purple-discus purple-guppy purple-jellyfish purple-seahorse " +
  "red-angelfish red-discus red-guppy red-jellyfish red-koi red-oscar red-seahorse sardine swordfish " +
  "teal-angelfish teal-guppy white-angelfish white-discus white-guppy white-jellyfish white-oscar " +
  "white-seahorse yellow-angelfish yellow-guppy yellow-jellyfish yellow-oscar yellow-seahorse";

/** Turns "bunny-ears-cactus" into "Bunny Ears Cactus". */
function displayName(stem: string): string {
  return stem.split("-").map(capitalize).join(" ");
}

function decorItems(stems: string, swing: boolean): EmblemDecorItem[] {
  const kind = swing ? "swing" : "still";
  return stems.split(" ").map(stem => ({id: `${kind}-${stem}`, name: displayName(stem), swing}));
}

export const EMBLEM_DECOR_ITEMS: readonly EmblemDecorItem[] = [
  ...decorItems(STILL_ITEMS, false),
  ...decorItems(SWAYING_PLANTS, true),
];

/** Stable swimmers drift upright; the others face their direction of travel. */
export const EMBLEM_SWIMMERS: readonly EmblemSwimmer[] = SWIMMERS.split(" ").map(stem => ({
  id: `swim-${stem}`,
  name: displayName(stem),
  stable: /-(jellyfish|seahorse)$/.test(stem),
}));

export const EMBLEM_ITEM_SPOTS: readonly Cell[] = [
  {x: 5, y: 10},
  {x: 7, y: 10},
  {x: 9, y: 10},
  {x: 4, y: 11},
  {x: 6, y: 11},
  {x: 8, y: 11},
  {x: 10, y: 11},
  {x: 5, y: 12},
  {x: 7, y: 12},
  {x: 9, y: 12},
];

/** The floor's rows from the back corner to the front one: row, first column, last column. */
const EMBLEM_FLOOR_ROWS = [
  [7, 7, 7],
  [8, 5, 9],
  [9, 3, 11],
  [10, 2, 12],
  [11, 2, 12],
  [12, 3, 11],
  [13, 5, 9],
  [14, 7, 7],
] as const;

export const EMBLEM_FLOOR_CELLS: readonly Cell[] = EMBLEM_FLOOR_ROWS.flatMap(([y, first, last]) =>
  Array.from({length: last - first + 1}, (_, column) => ({x: first + column, y})),
);

/** The row ranges of the first, second and third swimmer. */
export const EMBLEM_SWIM_ROWS = [
  [4, 6],
  [7, 9],
  [5, 8],
] as const;

/** The base file names of all emblem sprites. */
export const EMBLEM_SPRITE_IDS: readonly string[] = [
  "frame",
  ...EMBLEM_GROUNDS.map(ground => ground.id),
  ...EMBLEM_DECOR_ITEMS.map(item => item.id),
  ...EMBLEM_SWIMMERS.map(swimmer => swimmer.id),
];
