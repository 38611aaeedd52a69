import {utf8Length} from "../bytes/strict-text.ts";

/** Characters that mean something to a shell's or a system's paths, and control characters. */
export const UNSAFE_PATH_CHARACTERS = /[\0-\x1f\x7f\\:]/;

/** Characters that are not seen, or that turn the direction of what is: names could pose as others with them. */
export const HIDDEN_CHARACTERS = /[\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff]/;

const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
/** Some file systems offer ".git" under such a short name as well. */
const GIT_SHORT_NAME = /^git~[0-9]+$/i;
const MAX_NAME_BYTES = 255;

/** Whether one part of a path names a file, and only that, on every system. */
export function isPortableName(name: string): boolean {
  return (
    name !== "" &&
    !name.endsWith(".") &&
    !name.endsWith(" ") &&
    utf8Length(name) <= MAX_NAME_BYTES &&
    !DEVICE_NAME.test(name) &&
    !GIT_SHORT_NAME.test(name)
  );
}
