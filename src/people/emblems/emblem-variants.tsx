import {avatarImagePath, avatarNumberFor} from "#src/lib/people/avatar-numbers.ts";
import {emblemScene} from "#src/lib/people/emblems/emblem-scene.ts";
import {emblemSpriteUrl} from "#src/lib/people/emblems/emblem-sprites.ts";
import {CubeView, type EmblemMotion} from "./cube-view.tsx";

const WELCOME_PICKS = {item: "still-tobble"};
const QUIET_PICKS = {swimmerCount: 0, water: "Still"};
const ACCOUNT_PICKS = {swimmerCount: 1};

/** The emblem of a greeting: the seed's aquarium with the creature itself at home in it. */
export function WelcomeCube({seed, size = 88, className}: {seed: string; size?: number; className?: string}) {
  return (
    <span className={className ? `cube-scene ${className}` : "cube-scene"} aria-hidden="true">
      <CubeView seed={seed} size={size} picks={WELCOME_PICKS} />
    </span>
  );
}

/** The same aquarium while nobody is there: for screens that wait or could not load. */
export function QuietCube({seed, size = 72}: {seed: string; size?: number}) {
  return <CubeView seed={seed} size={size} motion="still" picks={QUIET_PICKS} className="quiet-cube" />;
}

/** The first swimmer of a seed's emblem, out of its cube: a small sign that something loads. */
export function CubeCreature({seed, size = 30}: {seed: string; size?: number}) {
  const swimmer = emblemScene(seed).swimmers[0]?.swimmer;
  const url = swimmer && emblemSpriteUrl(swimmer.id);
  return (
    url && <img className="cube-creature" src={url} width={size} height={size} alt="" draggable={false} />
  );
}

export type AccountCubePerson = {id: string; name: string; image?: string | null};

/** A person's own aquarium, with their tobble in it. */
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

/** A project's emblem as it stands beside its name in lists. */
export function ProjectBadge({projectId, small = false, size, motion = "still"}: ProjectBadgeProps) {
  return (
    <CubeView seed={projectId} size={size ?? (small ? 28 : 40)} motion={motion} className="project-badge" />
  );
}
