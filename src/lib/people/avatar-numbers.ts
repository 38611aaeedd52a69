/** Every person is shown by one of these numbered pictures: their own choice, or one that follows from their id. */
export const AVATAR_COUNT = 10_000;

/** The version of the artwork set; it changes when the same number shows a different character. */
export const AVATAR_VERSION = 1;

/** Put before an id when its picture is derived. An installation that changes it changes everybody's picture. */
export const AVATAR_HASH_PREFIX = "lumora:avatar:v1:";

export const AVATAR_FALLBACK_IMAGE = "avatars/tobble-fallback.svg";

const IMAGE_PATH = /^avatars\/tobbles\/([1-9]\d{0,4})\.webp$/;
const IMAGE_PATH_MAX = 40;

export function isAvatarNumber(value: unknown): value is number {
  return typeof value === "number" && Number.isInteger(value) && value >= 1 && value <= AVATAR_COUNT;
}

/** The picture of an account that chose none: FNV-1a over the UTF-16 units, the same on every device. */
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

/** The path of a picture below the interface's root, which is also how an account stores its choice. */
export function avatarImagePath(number: number): string {
  if (!isAvatarNumber(number)) throw new RangeError("Choose a tobble from 1 to 10,000.");
  return `avatars/tobbles/${number}.webp`;
}
