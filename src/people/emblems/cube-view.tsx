import {type CSSProperties, memo} from "react";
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
import "./emblems.css";

export type EmblemMotion = "calm" | "active" | "still";

export type CubeViewProps = {
  /** What the scene follows from, a project's id for one. */
  seed: string;
  /** The height in pixels; the width is seven eighths of it. */
  size: number;
  motion?: EmblemMotion;
  picks?: EmblemPicks;
  /** The address of a picture shown as a portrait inside the glass. */
  resident?: string;
  className?: string;
};

/** At this height and below only the glass, the ground and one creature can be told apart. */
const SMALL_SIZE_MAX = 40;
const FRAMED_SIZE_MIN = 200;

type Style = CSSProperties & Record<`--${string}`, string | number>;

/** Stage pixels as pixels of a view of this height, to a tenth so that equal emblems are laid out alike. */
const emblemPx = (size: number) => (stagePixels: number) => `${Math.round((stagePixels * size) / 40) / 10}px`;

type Scale = ReturnType<typeof emblemPx>;

/** A little aquarium that follows entirely from its seed. Decoration: nothing is read out. */
export const CubeView = memo(function CubeView(props: CubeViewProps) {
  const {seed, size, picks, resident, className} = props;
  const scene = emblemScene(seed, picks);
  const small = size <= SMALL_SIZE_MAX;
  const motion = small ? "still" : (props.motion ?? "calm");
  const px = emblemPx(size);
  const classes = ["cube-view", `cube-${motion}`, small && "cube-small", className].filter(Boolean);
  return (
    <span
      className={classes.join(" ")}
      data-cube-seed={seed}
      data-cube-background={scene.background.name}
      aria-hidden="true"
      style={{width: px(EMBLEM_SCENE_SIZE.width), height: px(EMBLEM_SCENE_SIZE.height)}}
    >
      <svg className="cube-glass" viewBox="0 0 350 400" aria-hidden="true">
        <path d={EMBLEM_GLASS_PATH} style={{"--glass": scene.background.color} as Style} />
      </svg>
      <Sprite id={scene.ground} className="cube-ground" />
      {small ? (
        <SmallCreature scene={scene} px={px} />
      ) : (
        <>
          {motion !== "still" &&
            shownBubbles(scene, motion).map((bubble, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: a scene's bubbles never change places
              <Bubble key={index} bubble={bubble} motion={motion} px={px} />
            ))}
          <DecorItem placed={scene.item} motion={motion} px={px} />
          {resident && <Resident url={resident} px={px} />}
          {scene.swimmers.map((placed, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: a scene's swimmers never change places
            <Swimmer key={index} placed={placed} motion={motion} px={px} />
          ))}
        </>
      )}
      {size >= FRAMED_SIZE_MIN && <Sprite id="frame" className="cube-frame" />}
    </span>
  );
});

function Sprite({id, className, style}: {id: string; className: string; style?: Style}) {
  const url = emblemSpriteUrl(id);
  return (
    url && <img className={className} style={style} src={url} alt="" decoding="async" draggable={false} />
  );
}

function SmallCreature({scene, px}: {scene: EmblemScene; px: Scale}) {
  const swimmer = scene.swimmers[0]?.swimmer;
  if (!swimmer) return null;
  const style = {left: px(55), top: px(40), width: px(240), height: px(240)};
  return <Sprite id={swimmer.id} className="cube-creature-icon" style={style} />;
}

/** How long a cycle takes, and how far into it an animation starts, so that emblems do not move in step. */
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
  const style: Style = {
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
  const style: Style = {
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
  const style: Style = {
    left: px(EMBLEM_CELL_PX * 7 - 100),
    top: px(EMBLEM_CELL_PX * 11.6 - 180),
    width: px(200),
    height: px(200),
    borderWidth: px(6),
  };
  return <img className="cube-resident" style={style} src={url} alt="" decoding="async" draggable={false} />;
}

/** The way from one cell to another, for the travelling animation. */
function travel(from: Cell, to: Cell, px: Scale): Style {
  return {
    "--travel-x": px(EMBLEM_CELL_PX * (to.x - from.x)),
    "--travel-y": px(EMBLEM_CELL_PX * (to.y - from.y)),
  };
}

/** The white jellyfish is drawn with its light on one side: it keeps facing out on its way back. */
function turnsBack({id}: EmblemSwimmer): boolean {
  return id !== "swim-white-jellyfish";
}

function Swimmer({placed, motion, px}: {placed: EmblemPlacedSwimmer; motion: EmblemMotion; px: Scale}) {
  const {swimmer, from, to, shadowFrom, shadowTo, pace, phase} = placed;
  const seconds = (motion === "active" ? 14 + 8 * pace : 38 + 16 * pace) * (swimmer.stable ? 1.35 : 1);
  const trip = cycle(seconds, phase);
  const out = to.x >= from.x ? 1 : -1;
  const depth = shadowFrom.y - from.y;
  const shadow: Style = {
    left: px(EMBLEM_CELL_PX * shadowFrom.x - 11),
    top: px(EMBLEM_CELL_PX * shadowFrom.y + 10),
    width: px(22),
    height: px(6),
    opacity: Math.max(0.05, 0.12 - (EMBLEM_CELL_PX * depth) / 1500),
    zIndex: EMBLEM_CELL_PX * Math.min(shadowFrom.y, shadowTo.y) - 1,
    ...travel(shadowFrom, shadowTo, px),
    ...trip,
  };
  const body: Style = {
    left: px(EMBLEM_CELL_PX * from.x - 25),
    top: px(EMBLEM_CELL_PX * from.y - 30),
    width: px(50),
    height: px(50),
    zIndex: EMBLEM_CELL_PX * Math.max(shadowFrom.y, shadowTo.y) + 12,
    ...travel(from, to, px),
    "--out": out,
    "--back": turnsBack(swimmer) ? -out : out,
    "--bob": px(6),
    // It travels and turns in one rhythm, and bobs in another.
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
