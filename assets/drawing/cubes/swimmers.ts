/*
 * Assembles the table of swimmer drawings by calling the fish, jellyfish and seahorse functions
 * once at load time. Single kinds get their own entry, while colour families are spread in with
 * keys such as "red-guppy". The white angelfish is listed separately because its marking colour is
 * replaced, and so its family leaves white out: a later spread with the same key would overwrite
 * it.
 */
import {PAPER} from "../colors.ts";
import {polygon, starPoints} from "../shapes.ts";
import {jellyfish, seahorse} from "./drifters.ts";
import {
  angelfish,
  babyShark,
  clownfish,
  discus,
  goldfish,
  guppy,
  koi,
  neonTetra,
  oscar,
  pen,
  sardine,
  swordfish,
} from "./fish.ts";
import {HUES, type Hue, hueFamily} from "./hues.ts";

/**
 * A four-pointed star, added after the golden goldfish so that it lies on top and is not clipped
 * to the body.
 */
const sparkle = (x: number, y: number, size: number) =>
  pen.patch(polygon(starPoints(x, y, size, size * 0.3, 4)), "#ffffff");

/** The drawing of each swimmer, by the name that follows "swim-". */
export const SWIMMER_DRAWINGS: Readonly<Record<string, string>> = {
  "baby-shark": babyShark(),
  clownfish: clownfish(),
  goldfish: goldfish({body: "#ff7d2b", fin: "#ffb273", mark: "#d64a0a"}),
  "golden-goldfish":
    goldfish({body: "#ffc919", fin: "#ffea94", mark: "#dd9200"}) + sparkle(67, 37, 8) + sparkle(17, 30, 7),
  "neon-tetra": neonTetra(),
  "orange-koi": koi({body: "#ff9a3d", fin: "#ffc994", mark: PAPER}),
  "red-koi": koi({body: PAPER, fin: "#ffe3da", mark: "#ee3f3f"}),
  sardine: sardine(),
  swordfish: swordfish(),
  "white-angelfish": angelfish({...HUES.white, mark: "#5d4a55"} satisfies Hue),
  ...hueFamily("angelfish", angelfish, ["brown", "purple", "red", "teal", "yellow"]),
  ...hueFamily("guppy", guppy, ["brown", "purple", "red", "teal", "white", "yellow"]),
  ...hueFamily("discus", discus, ["orange", "purple", "red", "white"]),
  ...hueFamily("oscar", oscar, ["orange", "red", "white", "yellow"]),
  ...hueFamily("jellyfish", jellyfish, ["purple", "red", "white", "yellow"]),
  ...hueFamily("seahorse", seahorse, ["purple", "red", "white", "yellow"]),
};
