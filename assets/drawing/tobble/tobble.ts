/*
 * Turns a number into a character, and a character into an SVG picture. A seeded shuffle, made
 * once at load, gives the number a combination that fixes hat, background and held item; a second
 * random source, seeded with the number itself, picks the rest. A number therefore keeps its look
 * only while the lists and the order of the random draws stay the same. The figure is drawn around
 * x = 64 and then scaled to fit the picture.
 */
import {createEmblemRandom} from "#src/lib/people/emblems/emblem-random.ts";
import {distance, INK} from "../colors.ts";
import {clipped, moved, picture} from "../pen.ts";
import {ellipse} from "../shapes.ts";
import {
  BUILDS,
  type Build,
  blush,
  body,
  bodyPath,
  COATS,
  type Coat,
  feet,
  PATTERNS,
  pen,
  wing,
} from "./body.ts";
import {BILLS, CALM_EYES, EYES, type Eyes, FACE_LEVEL, GLASSES, type Glasses} from "./face.ts";
import {bare, HATS, type Hat} from "./hats.ts";
import {HELD, type Held} from "./held.ts";
import {OUTFITS, type Outfit} from "./outfits.ts";
import {SETTINGS, type Setting} from "./settings.ts";

export const TOBBLE_COUNT = 10_000;
export const TOBBLE_SIZE = 128;

/** A tobble's appearance, without its background. */
export type Appearance = {
  hat: Hat;
  held: Held | undefined;
  build: Build;
  coat: Coat;
  pattern: (typeof PATTERNS)[number];
  eyes: Eyes;
  glasses: Glasses;
  bill: (typeof BILLS)[number];
  outfit: Outfit;
  color: string;
  trim: string;
};

/** A tobble's appearance and background. */
export type Character = Appearance & {setting: Setting};

const CLOTH = ["#f2504b", "#4f78d8", "#2bb8a6", "#ff7b99", "#9a63e0", "#4fae58", "#ff8a3d", "#7a55c7"];
const TRIMS = ["#ffffff", "#ffe233", "#ff9db3", "#81d8ff"];

/**
 * Hat, background and held item are distinguishable even at small sizes. Each combination is assigned to exactly one
 * tobble, so no two are alike.
 */
const COMBINATIONS = shuffled(TOBBLE_COUNT);

/** Returns the character for a 1-based number, which also seeds the traits that its combination does not fix. */
export function characterOf(number: number): Character {
  // Numbers outside 1 to 10,000 have no combination, so `nth` throws a `RangeError`.
  const combination = nth(COMBINATIONS, number - 1);
  const random = createEmblemRandom(`tobble:${number}`);
  // The combination is split like a number with mixed digits: the lowest is the hat, the next the
  // setting, and the rest the held item. Were there 25 hats, 1234 would give hat 9, setting 49 %
  // 20 = 9 and item 2. An index past the end of `HELD` means empty hands.
  const setting = nth(SETTINGS, Math.floor(combination / HATS.length) % SETTINGS.length);
  const color = random.pick(CLOTH.filter(cloth => distance(cloth, setting.color) > 110));
  const wearsGlasses = random.next() < 0.33;
  return {
    hat: nth(HATS, combination % HATS.length),
    setting,
    held: HELD[Math.floor(combination / (HATS.length * SETTINGS.length))],
    build: random.pick(Object.values(BUILDS)),
    coat: random.pick(COATS),
    pattern: random.pick(PATTERNS),
    eyes: random.pick(wearsGlasses ? CALM_EYES : EYES),
    glasses: wearsGlasses ? random.pick(GLASSES) : eyes => eyes,
    bill: random.pick(BILLS),
    outfit: random.pick(OUTFITS),
    color,
    trim: random.pick(TRIMS.filter(trim => distance(trim, color) > 110)),
  };
}

function shuffled(count: number): readonly number[] {
  const random = createEmblemRandom("tobbles");
  const order = Array.from({length: count}, (_, index) => index);
  for (let last = count - 1; last > 0; last--) {
    const chosen = random.int(0, last);
    // The right side is read in full before either place is written, so no value is lost and each
    // index stays in the list exactly once.
    [order[last], order[chosen]] = [nth(order, chosen), nth(order, last)];
  }
  return order;
}

function nth<Item>(list: readonly Item[], index: number): Item {
  const item = list[index];
  if (item === undefined) throw new RangeError(`There is no number ${index} in a list of ${list.length}.`);
  return item;
}

const FLOOR = 114;

/** Hats scale with head width, but not enough to cover the eyes. */
const hatScale = ({head}: Build) => 0.5 + head / 76;

/** The figure without a background, with its feet at y = 112. */
export function tobbleFigure(character: Appearance): string {
  const {hat, held, build, coat, color, trim} = character;
  const hatColor = hat === bare ? coat.color : color;
  const onHead = (drawing: string) => moved(drawing, 64, build.top - 1, {scale: hatScale(build)});
  // A top of 34 puts the eyes at 34 + 0.4 × 80 = 66, and thus the neck at 91.
  const eyeLevel = build.top + 0.4 * (FLOOR - build.top);
  const onFace = (drawing: string) => moved(drawing, 0, eyeLevel - FACE_LEVEL);
  const dressed = character.outfit(
    feet() + body(build, coat, character.pattern(coat, build)),
    build,
    eyeLevel + 25,
    color,
    trim,
  );
  // Later parts cover earlier ones: the first wing lies under the face, while the other comes
  // last, over the held item.
  return (
    (hat.behind ? onHead(hat.behind(hatColor, trim)) : "") +
    dressed +
    wing(build, coat, -1, false) +
    onFace(blush(75)) +
    clipped(bodyPath(build), onFace(character.glasses(character.eyes(), color))) +
    onFace(character.bill()) +
    onHead(hat.before(hatColor, trim)) +
    (held ? moved(held(color, trim), 64 + build.belly + 5, 82, {scale: 1.08}) : "") +
    wing(build, coat, 1, Boolean(held))
  );
}

/** The figure fills a round frame, shifted sideways if it holds an item. */
export function tobblePicture(character: Character): string {
  const {hat, held, build, setting} = character;
  const height = FLOOR + 4 - build.top + hat.rise * hatScale(build);
  const width = 2 * build.belly + (held ? 36 : 26);
  // A height of 130 and a width of 106 allow 0.9 and about 1.15, so the smaller, 0.9, is used. The
  // cap of 1.2 limits how far small figures grow.
  const scale = Math.min(1.2, 117 / height, 122 / width);
  const middle = held ? 70 : 64;
  const figure = pen.patch(ellipse(64, FLOOR, 40, 6), INK, 0.22) + tobbleFigure(character);
  // Puts `middle` at x = 64 and the floor at y = 119. At scale 0.9 with an item, the shifts are 64
  // − 63 = 1 and 119 − 102.6 = 16.4.
  return picture(
    TOBBLE_SIZE,
    TOBBLE_SIZE,
    setting.draw() + moved(figure, TOBBLE_SIZE / 2 - middle * scale, 119 - FLOOR * scale, {scale}),
  );
}
