/*
 * Gathers the drawings in one lookup and turns the emblem sprite ids into finished sprites. The
 * id's prefix decides the units, the raster size and whether the drawing is fitted to a box.
 * Fitting is asynchronous, so importers wait at module level until SPRITES is ready.
 */
import {EMBLEM_SPRITE_IDS} from "#src/lib/people/emblems/emblem-data.ts";
import {standingTobble} from "../tobble/mascot.ts";
import {STURDY_PLANT_DRAWINGS} from "./desert-plants.ts";
import {fillItemBox, fillSwimmerBox} from "./fill-box.ts";
import {FLOWER_DRAWINGS} from "./flowers.ts";
import {FOUND_DRAWINGS} from "./ground-things.ts";
import {FRAME_DRAWING, GROUND_DRAWINGS} from "./grounds.ts";
import {LOST_DRAWINGS} from "./lost-things.ts";
import {PLANT_DRAWINGS} from "./plants.ts";
import {SWIMMER_DRAWINGS} from "./swimmers.ts";

const byName: Readonly<Record<string, string>> = {
  frame: FRAME_DRAWING,
  tobble: standingTobble(),
  ...GROUND_DRAWINGS,
  ...FOUND_DRAWINGS,
  ...LOST_DRAWINGS,
  ...PLANT_DRAWINGS,
  ...STURDY_PLANT_DRAWINGS,
  ...FLOWER_DRAWINGS,
  ...SWIMMER_DRAWINGS,
};

export type Sprite = {
  id: string;
  drawing: string;
  /** The drawing's coordinate space, and its raster size: about twice the largest size on screen. */
  units: readonly [number, number];
  pixels: readonly [number, number];
};

async function spriteFor(id: string): Promise<Sprite> {
  // Splits "still-devil-ivy" into "still" and "devil-ivy". Without one of the three prefixes, kind
  // stays undefined and the whole id is the name.
  const [, kind, name = id] = /^(still|swing|swim)-(.+)$/.exec(id) ?? [];
  const drawing = byName[name];
  if (!drawing) throw new Error(`Nothing is drawn for ${id}.`);
  if (!kind) return {id, drawing, units: [350, 400], pixels: [350, 400]};
  if (kind === "swim") {
    const units = [100, 100] as const;
    return {id, drawing: await fillSwimmerBox(drawing, units), units, pixels: [144, 144]};
  }
  const units = [80, 150] as const;
  return {id, drawing: await fillItemBox(drawing, units), units, pixels: [160, 300]};
}

/**
 * Keeps the order of the ids. One id without a drawing rejects the whole list, and the import with
 * it.
 */
export const SPRITES: readonly Sprite[] = await Promise.all(EMBLEM_SPRITE_IDS.map(spriteFor));
