import {memo, type PointerEvent, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {catchFish, useFishCollector} from "#src/lib/account/fish-catching.ts";
import {seedHash} from "#src/lib/people/emblems/emblem-random.ts";
import {emblemSpriteUrl, RUN_SWIMMERS} from "#src/lib/people/emblems/emblem-sprites.ts";
import {useTimeout} from "#src/lib/state/use-timeout.ts";
import {DecorativeImage} from "#src/people/emblems/decorative-image.tsx";

const BADGE_MS = 6000;

/** The fish that crosses the lane of a live run. Everyone in the project sees the same one, and can catch it. */
export const RunSwimmer = memo(function RunSwimmer({seed}: {readonly seed: string}) {
  const [badge, setBadge] = useState<string>();
  const isCatchable = useFishCollector() !== null && !badge;
  useTimeout(badge, BADGE_MS, () => setBadge(undefined));

  const hash = seedHash(`run-swim:${seed}`);
  const fish = RUN_SWIMMERS[hash % Math.max(1, RUN_SWIMMERS.length)];
  const image = fish && emblemSpriteUrl(fish.id);
  if (!fish || !image) return null;
  const seconds = 18 + ((hash >>> 8) % 7);

  const press = (event: PointerEvent) => {
    if (event.button !== 0) return;
    event.preventDefault();
    event.stopPropagation();
    setBadge(catchFish(fish.id));
  };

  return (
    <span className="run-water" aria-hidden="true">
      <span
        className={classNames(
          "run-swimmer",
          fish.stable && "stable",
          isCatchable && "catchable",
          badge && "caught",
        )}
        style={{"--swim-duration": `${seconds}s`, "--swim-delay": `${-((hash >>> 16) % seconds)}s`}}
        onPointerDown={isCatchable ? press : undefined}
      >
        <DecorativeImage src={image} />
      </span>
      {badge && <span className="run-catch">{badge}</span>}
    </span>
  );
});
