import {type CSSProperties, useState} from "react";
import {
  AVATAR_FALLBACK_IMAGE,
  AVATAR_VERSION,
  avatarImagePath,
  avatarNumberFor,
} from "../lib/people/avatar-numbers.ts";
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
  const [failed, setFailed] = useState<string>();
  const number = avatarNumberFor(member.id, member.image);
  const source = `./${avatarImagePath(number)}`;
  const title = `${member.name} · Tobble #${number}`;
  const classes = ["avatar tobble-avatar", small && "small", className].filter(Boolean).join(" ");
  return (
    <span
      className={classes}
      role="img"
      title={title}
      aria-label={title}
      data-tobble-id={number}
      data-avatar-version={AVATAR_VERSION}
      style={{"--person-color": member.color} as CSSProperties}
    >
      <img
        src={failed === source ? `./${AVATAR_FALLBACK_IMAGE}` : source}
        width={128}
        height={128}
        alt=""
        decoding="async"
        draggable={false}
        onError={() => setFailed(source)}
      />
    </span>
  );
}
