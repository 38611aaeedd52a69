import {type CSSProperties, memo} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {
  type Cell,
  EMBLEM_CELL_PX,
  EMBLEM_SCENE_SIZE,
  type EmblemSwimmer,
} from "#src/lib/people/emblems/emblem-data.ts";
import {EMBLEM_GLASS_PATH} from "#src/lib/people/emblems/emblem-glass.ts";
import {
  type EmblemBubble,
  type EmblemPicks,
  type EmblemPlacedItem,
  type EmblemPlacedSwimmer,
  type EmblemScene,
  emblemScene,
} from "#src/lib/people/emblems/emblem-scene.ts";
import {emblemSpriteUrl} from "#src/lib/people/emblems/emblem-sprites.ts";
import {DecorativeImage} from "./decorative-image.tsx";
import "./emblems.css";

export type EmblemMotion = "calm" | "active" | "still";

export type CubeViewProps = {
  /** Determines the scene; for example a project id. */
  seed: string;
  /** The height in pixels; the width is seven eighths of it. */
  size: number;
  motion?: EmblemMotion;
  picks?: EmblemPicks;
  /** The URL of an image shown as a portrait inside the glass. */
  resident?: string;
  className?: string;
};

/** Up to this height only the glass, the ground and one creature are rendered. */
const SMALL_SIZE_MAX = 40;
const FRAMED_SIZE_MIN = 200;

/** Converts stage pixels to CSS pixels for a view of this height, rounded to a tenth. */
const emblemPx = (size: number) => (stagePixels: number) => `${Math.round((stagePixels * size) / 40) / 10}px`;

type Scale = ReturnType<typeof emblemPx>;

/** An aquarium generated from a seed. Decorative: hidden from screen readers. */
export const CubeView = memo(function CubeView(props: CubeViewProps) {
  const {seed, size, picks, resident, className} = props;
  const scene = emblemScene(seed, picks);
  const small = size <= SMALL_SIZE_MAX;
  const motion = small ? "still" : (props.motion ?? "calm");
  const px = emblemPx(size);
  return (
    <span
      className={classNames("cube-view", `cube-${motion}`, small && "cube-small", className)}
      data-cube-seed={seed}
      data-cube-background={scene.background.name}
      aria-hidden="true"
      style={{width: px(EMBLEM_SCENE_SIZE.width), height: px(EMBLEM_SCENE_SIZE.height)}}
    >
      <svg className="cube-glass" viewBox="0 0 350 400" aria-hidden="true">
        <path d={EMBLEM_GLASS_PATH} style={{"--glass": scene.background.color}} />
      </svg>
      <Sprite id={scene.ground} className="cube-ground" />
      {small ? (
        <SmallCreature scene={scene} px={px} />
      ) : (
        <>
          {motion !== "still" &&
            shownBubbles(scene, motion).map((bubble, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a scene's bubbles are never reordered
              <Bubble key={index} bubble={bubble} motion={motion} px={px} />
            ))}
          <DecorItem placed={scene.item} motion={motion} px={px} />
          {resident && <Resident url={resident} px={px} />}
          {scene.swimmers.map((placed, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a scene's swimmers are never reordered
            <Swimmer key={index} placed={placed} motion={motion} px={px} />
          ))}
        </>
      )}
      {size >= FRAMED_SIZE_MIN && <Sprite id="frame" className="cube-frame" />}
    </span>
  );
});

function Sprite({id, className, style}: {id: string; className: string; style?: CSSProperties}) {
  const url = emblemSpriteUrl(id);
  return url && <DecorativeImage className={className} style={style} src={url} />;
}

function SmallCreature({scene, px}: {scene: EmblemScene; px: Scale}) {
  const swimmer = scene.swimmers[0]?.swimmer;
  if (!swimmer) return null;
  const style = {left: px(55), top: px(40), width: px(240), height: px(240)};
  return <Sprite id={swimmer.id} className="cube-creature-icon" style={style} />;
}

/** A negative delay starts the animation mid-cycle, so that emblems do not move in sync. */
const cycle = (seconds: number, phase: number) => ({
  animationDuration: `${seconds.toFixed(2)}s`,
  animationDelay: `${(-phase * seconds).toFixed(2)}s`,
});

function shownBubbles({water, bubbles}: EmblemScene, motion: EmblemMotion): readonly EmblemBubble[] {
  if (motion === "active") return bubbles;
  return bubbles.slice(0, water === "Still" ? 0 : water === "Bubbly" ? 1 : 2);
}

function Bubble({bubble, motion, px}: {bubble: EmblemBubble; motion: EmblemMotion; px: Scale}) {
  const seconds = motion === "active" ? 4 + 3 * bubble.pace : 10 + 6 * bubble.pace;
  const style: CSSProperties = {
    left: px(EMBLEM_CELL_PX * bubble.at.x),
    top: px(EMBLEM_CELL_PX * bubble.at.y - 20),
    width: px(bubble.size),
    height: px(bubble.size),
    "--bubble-line": px(1.5),
    "--drift": px(2),
    "--rise": px(50),
    ...cycle(seconds, bubble.phase),
  };
  return <i className="cube-bubble" style={style} />;
}

function DecorItem({placed, motion, px}: {placed: EmblemPlacedItem; motion: EmblemMotion; px: Scale}) {
  const {item, spot, flipped, phase} = placed;
  const style: CSSProperties = {
    left: px(EMBLEM_CELL_PX * spot.x - 40),
    top: px(EMBLEM_CELL_PX * spot.y - 127),
    width: px(80),
    height: px(150),
    zIndex: EMBLEM_CELL_PX * spot.y,
    "--facing": flipped ? -1 : 1,
  };
  if (!item.swing || motion === "still") return <Sprite id={item.id} className="cube-item" style={style} />;
  const sway = {...style, animationDelay: `${(-6 * phase).toFixed(2)}s`};
  return <Sprite id={item.id} className="cube-item cube-swaying" style={sway} />;
}

function Resident({url, px}: {url: string; px: Scale}) {
  const style: CSSProperties = {
    left: px(EMBLEM_CELL_PX * 7 - 100),
    top: px(EMBLEM_CELL_PX * 11.6 - 180),
    width: px(200),
    height: px(200),
    borderWidth: px(6),
  };
  return <DecorativeImage className="cube-resident" style={style} src={url} />;
}

/** The offset between two cells, for the `cube-travel` animation. */
function travel(from: Cell, to: Cell, px: Scale): CSSProperties {
  return {
    "--travel-x": px(EMBLEM_CELL_PX * (to.x - from.x)),
    "--travel-y": px(EMBLEM_CELL_PX * (to.y - from.y)),
  };
}

/** The white jellyfish is lit from one side, so it is not mirrored on its way back. */
function mirrorsOnReturn({id}: EmblemSwimmer): boolean {
  return id !== "swim-white-jellyfish";
}

function Swimmer({placed, motion, px}: {placed: EmblemPlacedSwimmer; motion: EmblemMotion; px: Scale}) {
  const {swimmer, from, to, shadowFrom, shadowTo, pace, phase} = placed;
  const seconds = (motion === "active" ? 14 + 8 * pace : 38 + 16 * pace) * (swimmer.stable ? 1.35 : 1);
  const trip = cycle(seconds, phase);
  const out = to.x >= from.x ? 1 : -1;
  const depth = shadowFrom.y - from.y;
  const shadow: CSSProperties = {
    left: px(EMBLEM_CELL_PX * shadowFrom.x - 11),
    top: px(EMBLEM_CELL_PX * shadowFrom.y + 10),
    width: px(22),
    height: px(6),
    opacity: Math.max(0.05, 0.12 - (EMBLEM_CELL_PX * depth) / 1500),
    zIndex: EMBLEM_CELL_PX * Math.min(shadowFrom.y, shadowTo.y) - 1,
    ...travel(shadowFrom, shadowTo, px),
    ...trip,
  };
  const body: CSSProperties = {
    left: px(EMBLEM_CELL_PX * from.x - 25),
    top: px(EMBLEM_CELL_PX * from.y - 30),
    width: px(50),
    height: px(50),
    zIndex: EMBLEM_CELL_PX * Math.max(shadowFrom.y, shadowTo.y) + 12,
    ...travel(from, to, px),
    "--out": out,
    "--back": mirrorsOnReturn(swimmer) ? -out : out,
    "--bob": px(6),
    // In the order of `animation-name`: travel, turn, bob.
    animationDuration: `${trip.animationDuration}, ${trip.animationDuration}, ${motion === "active" ? 2.4 : 3.6}s`,
    animationDelay: `${trip.animationDelay}, ${trip.animationDelay}, ${(-3 * phase).toFixed(2)}s`,
  };
  return (
    <>
      <i className="cube-shadow" style={shadow} />
      <Sprite id={swimmer.id} className="cube-swimmer" style={body} />
    </>
  );
}
