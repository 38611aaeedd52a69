import {REDACTED} from "./spans.ts";

/** How a value shows by itself whether it is a secret. */

/** Types, settings, small numbers, versions, colours, addresses, and members of what holds a program's settings. */
const NO_SECRET = new RegExp(
  [
    "any|bool|boolean|bytes?|false|never|nil|none|null|number|object|optional|read|required|str|string|text|true",
    String.raw`undefined|unknown|void|write|\w*(?:int|float)\d+\w*`,
    String.raw`\d{1,5}|0x[\da-f]+|[~^v]?\d+(?:\.[\dx*]+)+(?:[-+.]\w{1,12})*|\d+(?:_\d+)+|#[\da-f]{3,8}|[a-z][a-z\d+]{1,12}://.*`,
    String.raw`(?:args|config|env|opts|options|params|process|props|request|self|settings|this)\.[\w.]+`,
  ]
    .map(each => `^(?:${each})$`)
    .join("|"),
  "i",
);

/** A value of which a part is hidden already is judged as if that part were a word. */
const withoutMarks = (value: string) => value.replaceAll(REDACTED, "x");

/** Whether a value is one that programs and settings have in the place of a secret. */
export const isNoSecret = (value: string): boolean => NO_SECRET.test(withoutMarks(value));

/** Whether a word names something in a program, as `createToken` does in `token = createToken(user)`. */
export const isIdentifier = (word: string): boolean => /^[\w$.]+$/.test(withoutMarks(word));

/** Whether a value is more than a word: it has a digit or a sign that names, paths and program text do not have. */
export function looksUnusual(value: string): boolean {
  if (value.length < 6 || value.includes(REDACTED) || isNoSecret(value)) return false;
  const isMember = /^[a-z_$][\w$]*(?:\.[a-z_$][\w$]*)+$/i.test(value);
  const isLabelOrConstant = /:$|:\/\/|^[A-Z_-][A-Z\d_-]+$/.test(value);
  return !isMember && !isLabelOrConstant && /[\p{L}\d]/u.test(value) && /[\d#$%^*+=~]|[^!]!/.test(value);
}

/** Whether letters and digits keep changing places in a value, as they do in nearly nothing that people write. */
export function looksRandom(value: string): boolean {
  if (value.length < 8 || value.includes(REDACTED) || isNoSecret(value)) return false;
  const isPathOrPair = /^[/~.]|:\/\/|=[^=]|\.[a-z]{2,5}(?:#|$)/i.test(value);
  const changes = value.match(/[a-z](?=\d)|\d(?=[a-z])/gi)?.length ?? 0;
  return !isPathOrPair && (changes >= 3 || (changes > 0 && /[!#%^*]/.test(value)));
}
