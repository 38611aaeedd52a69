import {REDACTED} from "./spans.ts";

/** Heuristics that classify a value without its context. */

/** Type names, keywords, small numbers, versions, colours, URLs, and properties of configuration objects. */
const NON_SECRET = new RegExp(
  [
    "any|bool|boolean|bytes?|false|never|nil|none|null|number|object|optional|read|required|str|string|text|true",
    String.raw`undefined|unknown|void|write|\w{0,20}(?:int|float)\d{1,3}\w{0,20}`,
    String.raw`\d{1,5}|0x[\da-f]{1,16}|[~^v]?\d+(?:\.[\dx*]+)+(?:[-+.]\w{1,12})*|\d+(?:_\d+)+|#[\da-f]{3,8}|[a-z][a-z\d+]{1,12}://.*`,
    String.raw`(?:args|config|env|opts|options|params|process|props|request|self|settings|this)\.[\w.]+`,
  ]
    .map(each => `^(?:${each})$`)
    .join("|"),
  "i",
);

/** Bounds the pattern's backtracking on a huge quoted value. */
const MAX_NON_SECRET_LENGTH = 2_048;

/** Treats an already redacted part as a plain word. */
const withoutMarks = (value: string) => value.replaceAll(REDACTED, "x");

/** Whether a value is something harmless that code and configuration commonly assign to a secret's name. */
export const isNonSecret = (value: string): boolean =>
  value.length <= MAX_NON_SECRET_LENGTH && NON_SECRET.test(withoutMarks(value));

/** Whether a word could be an identifier, like `createToken` in `token = createToken(user)`. */
export const isIdentifier = (word: string): boolean => /^[\w$.]+$/.test(withoutMarks(word));

/** Whether a value has a digit or punctuation that is rare in identifiers, paths and prose. */
export function looksUnusual(value: string): boolean {
  if (value.length < 6 || value.includes(REDACTED) || isNonSecret(value)) return false;
  const isMember = /^[a-z_$][\w$]*(?:\.[a-z_$][\w$]*)+$/i.test(value);
  const isLabelOrConstant = /:$|:\/\/|^[A-Z_-][A-Z\d_-]+$/.test(value);
  return !isMember && !isLabelOrConstant && /[\p{L}\d]/u.test(value) && /[\d#$%^*+=~]|[^!]!/.test(value);
}

/** Whether a value alternates between letters and digits, as generated strings do. */
export function looksRandom(value: string): boolean {
  if (value.length < 8 || value.includes(REDACTED) || isNonSecret(value)) return false;
  const isPathOrPair = /^[/~.]|:\/\/|=[^=]|\.[a-z]{2,5}(?:#|$)/i.test(value);
  const changes = value.match(/[a-z](?=\d)|\d(?=[a-z])/gi)?.length ?? 0;
  return !isPathOrPair && (changes >= 3 || (changes > 0 && /[!#%^*]/.test(value)));
}
