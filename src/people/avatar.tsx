import {classNames} from "../kit/class-names.ts";
import {AVATAR_VERSION, avatarNumberFor} from "../lib/people/avatar-numbers.ts";
import {AvatarPicture} from "./avatar-picture.tsx";
import "./avatar.css";

export type AvatarMember = {
  id: string;
  name: string;
  /** The path of the picture that the person chose. */
  image?: string | null;
  /** A CSS colour for the ring. */
  color?: string;
};

export type AvatarProps = {member: AvatarMember; small?: boolean; className?: string};

export function Avatar({member, small = false, className}: AvatarProps) {
  const number = avatarNumberFor(member.id, member.image);
  const title = `${member.name} · Tobble #${number}`;
  return (
    <span
      className={classNames("avatar tobble-avatar", small && "small", className)}
      role="img"
      title={title}
      aria-label={title}
      data-tobble-id={number}
      data-avatar-version={AVATAR_VERSION}
      style={{"--person-color": member.color}}
    >
      <AvatarPicture number={number} width={128} height={128} />
    </span>
  );
}
