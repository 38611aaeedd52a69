import {CubeView} from "../people/emblems/cube-view.tsx";
import "./aquariums.css";

const SIZE = 120;
/** A hexagonal grid with 8 px gaps. */
const CELL = {width: (SIZE * 7) / 8 + 8, height: (SIZE * 3) / 4 + 8};

type Aquarium = readonly [column: number, row: number, background: string, ground: string, item: string];

const LEFT: readonly Aquarium[] = [
  [0, 0, "Sky", "Grass", "still-surfboard"],
  [1, 0, "Banana", "White Sand", "still-anchor"],
  [0.5, 1, "Taffy", "Yellow Sand", "swing-purple-orchid"],
  [1.5, 1, "Mint", "Grass", "still-bottle"],
  [1, 2, "Eggplant", "Beige Sand", "still-starfish"],
];
const RIGHT: readonly Aquarium[] = [
  [0.5, 0, "Peach", "Grass", "swing-sunflower"],
  [0, 1, "Cornflower", "Yellow Sand", "still-life-saver"],
  [1, 1, "Grass", "Beige Sand", "still-mug"],
  [0.5, 2, "Sky", "White Sand", "swing-orange-kelp"],
  [1.5, 2, "Taffy", "Grass", "still-bunny-ears-cactus"],
];

/** Decorative emblems in two corners. They are still: animating them kept an idle window busy. */
export function Aquariums() {
  return (
    <div className="aquariums" aria-hidden="true">
      <AquariumGroup side="left" aquariums={LEFT} />
      <AquariumGroup side="right" aquariums={RIGHT} />
    </div>
  );
}

function AquariumGroup({side, aquariums}: {readonly side: string; readonly aquariums: readonly Aquarium[]}) {
  return (
    <div className={side}>
      {aquariums.map(([column, row, background, ground, item]) => (
        <span key={item} style={{left: column * CELL.width, top: row * CELL.height}}>
          <CubeView
            seed={`lumora:${item}`}
            size={SIZE}
            motion="still"
            picks={{background, ground, item, swimmerCount: 1}}
          />
        </span>
      ))}
    </div>
  );
}
