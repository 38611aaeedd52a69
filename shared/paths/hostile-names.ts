import {utf8Length} from "../bytes/strict-text.ts";

/** Control characters, and the characters that Windows treats as path syntax. */
export const UNSAFE_PATH_CHARACTERS = /[\0-\x1f\x7f\\:]/;

/** Zero-width and bidirectional control characters, which can be used to spoof names. */
export const HIDDEN_CHARACTERS = /[\u200b-\u200f\u202a-\u202e\u2060-\u206f\ufeff]/;

const DEVICE_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
/** The NTFS 8.3 short name of ".git". */
const GIT_SHORT_NAME = /^git~[0-9]+$/i;
const MAX_NAME_BYTES = 255;

/** Whether a path segment is an ordinary file name on every supported platform. */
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
