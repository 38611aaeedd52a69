import {clamp} from "#src/lib/clamp.ts";
import {
  type Cell,
  EMBLEM_BACKGROUNDS,
  EMBLEM_DECOR_ITEMS,
  EMBLEM_FLOOR_CELLS,
  EMBLEM_GROUNDS,
  EMBLEM_ITEM_SPOTS,
  EMBLEM_SWIM_ROWS,
  EMBLEM_SWIMMERS,
  EMBLEM_WATERS,
  type EmblemBackground,
  type EmblemDecorItem,
  type EmblemSwimmer,
} from "./emblem-data.ts";
import {createEmblemRandom, type EmblemRandom} from "./emblem-random.ts";

/** Overrides for the seeded choices, by id or name. Unknown names are ignored. */
export type EmblemPicks = {
  background?: string;
  ground?: string;
  water?: string;
  item?: string;
  swimmers?: readonly string[];
  swimmerCount?: number;
};

export type EmblemPlacedItem = {
  readonly item: EmblemDecorItem;
  readonly spot: Cell;
  readonly flipped: boolean;
  readonly phase: number;
};

export type EmblemPlacedSwimmer = {
  readonly swimmer: EmblemSwimmer;
  readonly from: Cell;
  readonly to: Cell;
  readonly shadowFrom: Cell;
  readonly shadowTo: Cell;
  readonly pace: number;
  readonly phase: number;
};

export type EmblemBubble = {
  readonly at: Cell;
  readonly size: number;
  readonly phase: number;
  readonly pace: number;
};

export type EmblemScene = {
  readonly seed: string;
  readonly background: EmblemBackground;
  readonly ground: string;
  readonly water: string;
  readonly item: EmblemPlacedItem;
  readonly swimmers: readonly EmblemPlacedSwimmer[];
  readonly bubbles: readonly EmblemBubble[];
};

const SWIMMERS_MAX = 3;
const SHORTEST_SWIM = 4;
const TARGET_RETRIES = 12;

const scenes = new Map<string, EmblemScene>();

/** The deterministic scene for a seed. */
export function emblemScene(seed: string, picks: EmblemPicks = {}): EmblemScene {
  const key = JSON.stringify([seed, picks]);
  const known = scenes.get(key);
  if (known) return known;
  const scene = drawScene(seed, picks);
  scenes.set(key, scene);
  return scene;
}

/** The order of PRNG calls is fixed: changing it changes every project's emblem. */
function drawScene(seed: string, picks: EmblemPicks): EmblemScene {
  const random = createEmblemRandom(seed);
  const background =
    EMBLEM_BACKGROUNDS.find(({name}) => name === picks.background) ?? random.pick(EMBLEM_BACKGROUNDS);
  const ground = EMBLEM_GROUNDS.find(isNamed(picks.ground)) ?? random.pick(EMBLEM_GROUNDS);
  const water = picks.water ?? random.pick(EMBLEM_WATERS);
  const item = EMBLEM_DECOR_ITEMS.find(isNamed(picks.item)) ?? random.pick(EMBLEM_DECOR_ITEMS);
  const spot = random.pick(EMBLEM_ITEM_SPOTS);
  const flipped = random.next() < 0.5;
  const phase = random.next();
  const swimmers = chooseSwimmers(random, picks).map((swimmer, index) =>
    placeSwimmer(random, swimmer, index),
  );
  const bubbleCount = water === "Sparkling" ? 3 : water === "Bubbly" ? 2 : 1;
  const bubbles = Array.from({length: bubbleCount}, () => ({
    at: random.pick(EMBLEM_FLOOR_CELLS),
    size: random.int(3, 6),
    phase: random.next(),
    pace: random.next(),
  }));
  return {
    seed,
    background,
    ground: ground.id,
    water,
    item: {item, spot, flipped, phase},
    swimmers,
    bubbles,
  };
}

function isNamed(requested: string | undefined) {
  return ({id, name}: {id: string; name: string}) => id === requested || name === requested;
}

function chooseSwimmers(random: EmblemRandom, picks: EmblemPicks): EmblemSwimmer[] {
  const requested = (picks.swimmers ?? []).flatMap(name => EMBLEM_SWIMMERS.filter(isNamed(name)));
  const count =
    picks.swimmerCount !== undefined
      ? clamp(picks.swimmerCount, 0, SWIMMERS_MAX)
      : requested.length || random.int(2, SWIMMERS_MAX);
  const chosen = requested.slice(0, count);
  while (chosen.length < count) {
    const swimmer = random.pick(EMBLEM_SWIMMERS);
    if (!chosen.includes(swimmer)) chosen.push(swimmer);
  }
  return chosen;
}

function placeSwimmer(random: EmblemRandom, swimmer: EmblemSwimmer, index: number): EmblemPlacedSwimmer {
  const [firstRow, lastRow] = EMBLEM_SWIM_ROWS[index % EMBLEM_SWIM_ROWS.length] ?? EMBLEM_SWIM_ROWS[0];
  const swimCell = () => ({x: random.int(3, 11), y: random.int(firstRow, lastRow)});
  const from = swimCell();
  let to = swimCell();
  for (let retry = 0; retry < TARGET_RETRIES && Math.abs(to.x - from.x) < SHORTEST_SWIM; retry++)
    to = swimCell();
  const shadowFrom = shadowCell(random, from);
  const shadowTo = shadowCell(random, to);
  return {swimmer, from, to, shadowFrom, shadowTo, pace: random.next(), phase: random.next()};
}

/** The distance between a swimmer and its shadow conveys its depth. */
function shadowCell(random: EmblemRandom, cell: Cell): Cell {
  return random.pick(EMBLEM_FLOOR_CELLS.filter(({x, y}) => x === cell.x && y > cell.y));
}
