import {EMBLEM_SWIMMERS, type EmblemSwimmer} from "./emblem-data.ts";

const FOLDER = "../../../../assets/cubes/";

/** URLs by source path. The sprites are not inlined, which would slow every window's start-up. */
const files = import.meta.glob<string>("../../../../assets/cubes/*.webp", {
  eager: true,
  query: "?no-inline",
  import: "default",
});

export const EMBLEM_SPRITE_URLS: ReadonlyMap<string, string> = new Map(
  Object.entries(files).map(([path, url]) => [path.slice(FOLDER.length, -".webp".length), url]),
);

export function emblemSpriteUrl(id: string): string | undefined {
  return EMBLEM_SPRITE_URLS.get(id);
}

/** The swimmers that cross a running reply's loading bar, where they can be caught. */
export const RUN_SWIMMERS: readonly EmblemSwimmer[] = EMBLEM_SWIMMERS.filter(({id}) =>
  EMBLEM_SPRITE_URLS.has(id),
);
