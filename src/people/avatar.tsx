import type {CSSProperties} from "react";
import {AVATAR_VERSION, avatarNumberFor} from "../lib/people/avatar-numbers.ts";
import {AvatarPicture} from "./avatar-picture.tsx";
import "./avatar.css";

export type AvatarMember = {
  id: string;
  name: string;
  /** The path of the picture that the person chose. */
  image?: string | null;
  /** The person's colour, as CSS writes it. */
  color?: string;
};

export type AvatarProps = {member: AvatarMember; small?: boolean; className?: string};

/** A person's picture, wherever people appear. */
export function Avatar({member, small = false, className}: AvatarProps) {
  const number = avatarNumberFor(member.id, member.image);
  const title = `${member.name} · Tobble #${number}`;
  return (
    <span
      className={["avatar tobble-avatar", small && "small", className].filter(Boolean).join(" ")}
      role="img"
      title={title}
      aria-label={title}
      data-tobble-id={number}
      data-avatar-version={AVATAR_VERSION}
      style={{"--person-color": member.color} as CSSProperties}
    >
      <AvatarPicture number={number} width={128} height={128} />
    </span>
  );
}
