import {REDACTED, replaceAny} from "./spans.ts";

/** Credentials that show by their place: in a header, in an address or on a command line. */

/** What parts a header's name from its value, in the header itself, in program text and in saved requests. */
const HEADER_SIGN = String.raw`(?:\\*["'\`][ \t]*,|\\*["'\`]?[ \t]*[:=])[ \t]*(?:\\*["']value\\*["'][ \t]*:[ \t]*)?`;

const AUTHORIZATION = new RegExp(
  [
    String.raw`((?:authorization|[_"]auth)${HEADER_SIGN}\\*["'\`]?)`,
    String.raw`(?:((?:api-?key|basic|bearer|digest|dpop|key|negotiate|token)(?:[ \t]|%20)+)(?=\w)[^\s"'\`\\,;{}()]{4,}`,
    // Without such a word it may be prose, which has no digits.
    String.raw`|(?=[\w.~+/=|:-]{0,40}\d)(?!https?://)[\w.~+/=|:-]{12,})`,
  ].join(""),
  "gi",
);

const BEARER = /(bearer(?:[ \t]|%20)+)[\w.~+/=|:-]{16,}/gi;

const COOKIES = new RegExp(
  [
    String.raw`(cookie${HEADER_SIGN}(?:\[(?!redacted))?\\*["'\`]?)`,
    String.raw`[^\s=;,"'\`\\(){}[]+=[^\s;,"'\`\\(){}]*(?:; ?[^\s;,"'\`\\(){}]+)*`,
  ].join(""),
  "gi",
);

/** `curl -u name:password`, `mysql -ppassword`, `sshpass -p password`. Users of containers go by two numbers. */
const COMMAND_LINE = new RegExp(
  [
    String.raw`(-(?<=\s-)(?:(?:[au][ \t]+|-(?:proxy-)?user[ \t=])["'\`]?(?!\d+:\d)\w[\w.@+-]*:(?!:)`,
    String.raw`|p(?:(?<=mysql[^\r\n|;&[]{0,80})|(?<=(?:sshpass|docker login)[^\r\n|;&[]{0,80})[ \t]*)["'\`]?))`,
    String.raw`[^\s"'\`$(:[][^\s"'\`]{2,}`,
  ].join(""),
  "g",
);

/** What follows a user's name, but no port; or what stands in the place of a name and is too long for one. */
const ADDRESS = new RegExp(
  [
    String.raw`(:(?:\\*/){2})(?:([^\s/?#:@"'\`<>\\[]*:)(?!\d{1,5}[/?#])`,
    String.raw`(?:[^\s/?#"'\`<>\\[{]+|[^\s@"'\`<>\\[{]{1,60})|[\w-]{20,})(?=@)`,
  ].join(""),
  "g",
);

export function hidePlacedCredentials(text: string): string {
  let hidden = replaceAny(text, AUTHORIZATION, `$1$2${REDACTED}`);
  hidden = replaceAny(hidden, BEARER, `$1${REDACTED}`);
  hidden = replaceAny(hidden, COMMAND_LINE, `$1${REDACTED}`);
  hidden = replaceAny(hidden, ADDRESS, `$1$2${REDACTED}`);
  return replaceAny(hidden, COOKIES, `$1${REDACTED}`);
}
