import {type ComponentProps, useState} from "react";
import {AVATAR_FALLBACK_IMAGE, avatarImagePath} from "../lib/people/avatar-numbers.ts";

export type AvatarPictureProps = {number: number} & Pick<
  ComponentProps<"img">,
  "width" | "height" | "alt" | "loading"
>;

/** The avatar image for a number, or the fallback image when it fails to load. */
export function AvatarPicture({number, alt = "", ...rest}: AvatarPictureProps) {
  // Remembers which number failed, so that a different one is still tried.
  const [failed, setFailed] = useState<number>();
  return (
    <img
      src={`./${failed === number ? AVATAR_FALLBACK_IMAGE : avatarImagePath(number)}`}
      alt={alt}
      decoding="async"
      draggable={false}
      onError={() => setFailed(number)}
      {...rest}
    />
  );
}
