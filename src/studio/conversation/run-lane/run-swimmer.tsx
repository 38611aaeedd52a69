import {memo} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {seedHash} from "#src/lib/people/emblems/emblem-random.ts";
import {emblemSpriteUrl, RUN_SWIMMERS} from "#src/lib/people/emblems/emblem-sprites.ts";
import {DecorativeImage} from "#src/people/emblems/decorative-image.tsx";

/** The fish that crosses the lane of a live run. Everyone in the project sees the same one. */
export const RunSwimmer = memo(function RunSwimmer({seed}: {readonly seed: string}) {
  const hash = seedHash(`run-swim:${seed}`);
  const fish = RUN_SWIMMERS[hash % Math.max(1, RUN_SWIMMERS.length)];
  const image = fish && emblemSpriteUrl(fish.id);
  if (!fish || !image) return null;
  const seconds = 18 + ((hash >>> 8) % 7);
  return (
    <span className="run-water" aria-hidden="true">
      <span
        className={classNames("run-swimmer", fish.stable && "stable")}
        style={{"--swim-duration": `${seconds}s`, "--swim-delay": `${-((hash >>> 16) % seconds)}s`}}
      >
        <DecorativeImage src={image} />
      </span>
    </span>
  );
});
