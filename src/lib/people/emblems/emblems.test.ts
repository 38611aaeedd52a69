import {describe, expect, it} from "vitest";
import {EMBLEM_DECOR_ITEMS, EMBLEM_FLOOR_CELLS, EMBLEM_SPRITE_IDS, EMBLEM_SWIMMERS} from "./emblem-data.ts";
import {EMBLEM_GLASS_PATH} from "./emblem-glass.ts";
import {createEmblemRandom, seedHash} from "./emblem-random.ts";
import {emblemScene} from "./emblem-scene.ts";
import {EMBLEM_SPRITE_URLS, emblemSpriteUrl, RUN_SWIMMERS} from "./emblem-sprites.ts";

describe("the seeded PRNG", () => {
  it("produces a fixed sequence", () => {
    expect(seedHash("a")).toBe(2194241793);
    expect(seedHash("abc")).toBe(448892045);
    expect(seedHash("cube:v1:abc")).toBe(1993605177);
    const random = createEmblemRandom("abc");
    expect([random.next(), random.next(), random.next()].map(draw => draw * 2 ** 32)).toEqual([
      995151642, 1852231507, 947119571,
    ]);
  });
});

describe("an emblem's scene", () => {
  it("depends only on the seed", () => {
    const scene = emblemScene("abc");
    expect(scene).toMatchObject({
      background: {name: "Eggplant"},
      ground: "ground-grass",
      water: "Still",
      item: {item: {id: "still-log"}, spot: {x: 5, y: 10}, flipped: true},
      swimmers: [
        {
          swimmer: {id: "swim-neon-tetra"},
          from: {x: 4, y: 5},
          to: {x: 9, y: 4},
          shadowFrom: {x: 4, y: 9},
          shadowTo: {x: 9, y: 9},
        },
        {
          swimmer: {id: "swim-red-angelfish"},
          from: {x: 11, y: 9},
          to: {x: 3, y: 7},
          shadowFrom: {x: 11, y: 12},
          shadowTo: {x: 3, y: 11},
        },
      ],
      bubbles: [{at: {x: 8, y: 11}, size: 4}],
    });
    expect(scene.swimmers).toHaveLength(2);
    expect(emblemScene("abc")).toBe(scene);
  });

  it("consumes no random number for an override", () => {
    expect(emblemScene("abc", {swimmerCount: 0, water: "Still"})).toMatchObject({
      background: {name: "Eggplant"},
      item: {item: {id: "still-grass"}, spot: {x: 9, y: 10}},
      swimmers: [],
      bubbles: [{}],
    });
  });

  it("distinguishes the Grass ground from the Grass background, and accepts ids and names", () => {
    expect(emblemScene("abc", {ground: "Grass", background: "Grass", item: "Tobble"})).toMatchObject({
      ground: "ground-grass",
      background: {color: "#CCE675"},
      item: {item: {id: "still-tobble"}},
    });
  });

  it("truncates, keeps and pads the requested swimmers", () => {
    const ids = (picks: Parameters<typeof emblemScene>[1]) =>
      emblemScene("abc", picks).swimmers.map(({swimmer}) => swimmer.id);
    expect(ids({swimmers: ["Sardine", "swim-clownfish", "Goldfish"], swimmerCount: 2})).toEqual([
      "swim-sardine",
      "swim-clownfish",
    ]);
    expect(ids({swimmers: ["Sardine", "Sardine"]})).toEqual(["swim-sardine", "swim-sardine"]);
    expect(ids({swimmerCount: -1})).toEqual([]);
    for (const seed of ["one", "two", "three", "four", "five"]) {
      const filled = emblemScene(seed, {swimmers: ["Sardine"], swimmerCount: 9}).swimmers;
      expect(new Set(filled.map(({swimmer}) => swimmer.id)).size).toBe(3);
    }
  });
});

it("outlines the glass with rounded corners", () => {
  expect(EMBLEM_GLASS_PATH).toBe(
    "M161.1 13.5Q175.0 5.5 188.9 13.5L332.0 96.0Q345.9 104.0 345.9 120.0L345.9 280.0Q345.9 296.0 332.0 304.0" +
      "L188.9 386.5Q175.0 394.5 161.1 386.5L18.0 304.0Q4.1 296.0 4.1 280.0L4.1 120.0Q4.1 104.0 18.0 96.0Z",
  );
});

it("has one row for each sprite", () => {
  expect(EMBLEM_DECOR_ITEMS.map(({swing}) => swing).lastIndexOf(false)).toBe(39);
  expect(
    [EMBLEM_DECOR_ITEMS, EMBLEM_SWIMMERS, EMBLEM_FLOOR_CELLS, EMBLEM_SPRITE_IDS].map(list => list.length),
  ).toEqual([64, 37, 52, 106]);
  expect(EMBLEM_SWIMMERS.filter(({stable}) => stable)).toHaveLength(8);
  expect(EMBLEM_DECOR_ITEMS[5]?.name).toBe("Bunny Ears Cactus");
});

it("resolves a sprite for every emblem part and for nothing else", () => {
  expect([...EMBLEM_SPRITE_URLS.keys()].sort()).toEqual([...EMBLEM_SPRITE_IDS].sort());
  expect(emblemSpriteUrl("ground-grass")).toMatch(/ground-grass.*\.webp/);
  expect(emblemSpriteUrl("ground-lava")).toBeUndefined();
  expect(RUN_SWIMMERS).toEqual(EMBLEM_SWIMMERS);
});
