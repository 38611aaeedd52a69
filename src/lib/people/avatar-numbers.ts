/** Each person has one of these numbered pictures, either chosen or derived from their id. */
export const AVATAR_COUNT = 10_000;

/** The version of the artwork set; it changes when the same number shows a different character. */
export const AVATAR_VERSION = 1;

/** Salt for deriving a picture from an id. Changing it changes everyone's default picture. */
export const AVATAR_HASH_PREFIX = "lumora:avatar:v1:";

export const AVATAR_FALLBACK_IMAGE = "avatars/tobble-fallback.svg";

const IMAGE_PATH = /^avatars\/tobbles\/([1-9]\d{0,4})\.webp$/;
const IMAGE_PATH_MAX = 40;

export function isAvatarNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= AVATAR_COUNT;
}

/** The default picture for an id: FNV-1a over its UTF-16 code units. */
export function avatarNumberForId(id: string): number {
  const text = AVATAR_HASH_PREFIX + id;
  let hash = 0x811c9dc5;
  for (let index = 0; index < text.length; index++)
    hash = Math.imul(hash ^ text.charCodeAt(index), 0x01000193) >>> 0;
  return (hash % AVATAR_COUNT) + 1;
}

export function avatarNumberFromPath(image: unknown): number | undefined {
  if (typeof image !== "string" || image.length > IMAGE_PATH_MAX) return undefined;
  const number = Number(IMAGE_PATH.exec(image)?.[1]);
  return isAvatarNumber(number) ? number : undefined;
}

export function avatarNumberFor(id: string, image: unknown): number {
  return avatarNumberFromPath(image) ?? avatarNumberForId(id);
}

/** A picture's path relative to the renderer root. Accounts store their choice in this form. */
export function avatarImagePath(number: number): string {
  if (!isAvatarNumber(number)) throw new RangeError("Choose a tobble from 1 to 10,000.");
  return `avatars/tobbles/${number}.webp`;
}
