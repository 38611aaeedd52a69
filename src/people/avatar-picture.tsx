import {type ComponentProps, useState} from "react";
import {AVATAR_FALLBACK_IMAGE, avatarImagePath} from "../lib/people/avatar-numbers.ts";

export type AvatarPictureProps = {number: number} & Pick<
  ComponentProps<"img">,
  "width" | "height" | "alt" | "loading"
>;

/** The picture of a number, and the plain creature where it cannot be loaded. */
export function AvatarPicture({number, alt = "", ...rest}: AvatarPictureProps) {
  // Only the picture that failed is replaced: the next one is tried again.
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
