import {classNames} from "#src/kit/class-names.ts";
import {avatarImagePath, avatarNumberFor} from "#src/lib/people/avatar-numbers.ts";
import {emblemScene} from "#src/lib/people/emblems/emblem-scene.ts";
import {emblemSpriteUrl} from "#src/lib/people/emblems/emblem-sprites.ts";
import {CubeView, type EmblemMotion} from "./cube-view.tsx";
import {DecorativeImage} from "./decorative-image.tsx";

const WELCOME_PICKS = {item: "still-tobble"};
const QUIET_PICKS = {swimmerCount: 0, water: "Still"};
const ACCOUNT_PICKS = {swimmerCount: 1};

/** An emblem with the mascot as its decor item, for welcome screens. */
export function WelcomeCube({seed, size = 88, className}: {seed: string; size?: number; className?: string}) {
  return (
    <span className={classNames("cube-scene", className)} aria-hidden="true">
      <CubeView seed={seed} size={size} picks={WELCOME_PICKS} />
    </span>
  );
}

/** A still emblem without swimmers, for empty and error states. */
export function QuietCube({seed, size = 72}: {seed: string; size?: number}) {
  return <CubeView seed={seed} size={size} motion="still" picks={QUIET_PICKS} className="quiet-cube" />;
}

/** A loading indicator: the first swimmer of the seed's emblem, without the cube. */
export function CubeCreature({seed, size = 30}: {seed: string; size?: number}) {
  const swimmer = emblemScene(seed).swimmers[0]?.swimmer;
  const url = swimmer && emblemSpriteUrl(swimmer.id);
  return url && <DecorativeImage className="cube-creature" src={url} width={size} height={size} />;
}

export type AccountCubePerson = {id: string; name: string; image?: string | null};

/** An account's emblem, with its avatar inside. */
export function AccountCube({person, size = 76}: {person: AccountCubePerson; size?: number}) {
  const number = avatarNumberFor(person.id, person.image);
  return (
    <span
      className="account-cube"
      role="img"
      aria-label={`${person.name} · Tobble #${number}`}
      data-tobble-id={number}
    >
      <CubeView
        seed={`account:${person.id}`}
        size={size}
        picks={ACCOUNT_PICKS}
        resident={`./${avatarImagePath(number)}`}
      />
    </span>
  );
}

export type ProjectBadgeProps = {
  projectId: string;
  small?: boolean;
  size?: number;
  motion?: EmblemMotion;
};

/** A project's emblem for lists. */
export function ProjectBadge({projectId, small = false, size, motion = "still"}: ProjectBadgeProps) {
  return (
    <CubeView seed={projectId} size={size ?? (small ? 28 : 40)} motion={motion} className="project-badge" />
  );
}
