import {isIdentifier, isNoSecret, looksRandom, looksUnusual} from "./likely-secrets.ts";
import {endOfMatch, type SecretRule} from "./secret-rule.ts";
import type {Span} from "./spans.ts";

/**
 * Secrets that show by the name before them. A value that is plainly given to such a name is one, whatever it is:
 * `DB_PASSWORD=hunter2`. Where the two only stand near each other, as in `define("API_KEY", "…")`, or where the name
 * often means something else, the value has to look like a secret too.
 *
 * Hidden values may not change what is found around them. So whatever looks at a limited stretch of text stops at a
 * bracket, with which every hidden value begins.
 */

const SECRET_KEY =
  "(?:access|account|admin|api|app|auth|client|deploy|encryption|hmac|license|master|preshared|private|secret|" +
  "service|shared|signing|storage|subscription)[ _.-]?key";
/** Systems keep the path of the current folder under this name. */
const PATH_FOLLOWS = String.raw`\\*["'\`]?[ \t]?[:=][ \t]?\\*["'\`]?(?:[~/$]|[a-z]:)`;

/** With a hyphen the name of something else goes on, such as `token-service-7d9f8b6c5`. */
const NAME_END = /(?:[_-]?\d+)?(?![a-rt-z\d.;)-]|s[a-z\d-])/iy;

const BLANKS = String.raw`[^\S\r\n]{0,40}`;

/** `=`, `: ` and the like, `=>` behind a quoted name, the `>` of an element, or the blank behind `--name`. */
const SIGN = new RegExp(
  [
    String.raw`(?<nameQuote>\\*["'\`])?[*_]{0,2}(?<before>${BLANKS})`,
    String.raw`(?:(?<sign>[?:+]?=(?![=~>])|:(?!:|//)|：)|(?<=["'\`]${BLANKS})=>`,
    String.raw`|(?<element>(?<=\w)>(?=[^\s<>[][^<>[]{1,200}</))|(?<=--[\w-]{1,40}\s{1,40}))`,
    `[*_]{0,2}(?<after>${BLANKS})`,
  ].join(""),
  "y",
);

/** What else may part a name from its value: the rest of the name, signs, escaped signs, and words that say nothing. */
const DISTANCE = new RegExp(
  [
    "(?<rest>s|_(?:base|dev|hash|id|live|new|old|prod|production|staging|test|value))?",
    String.raw`(?:\\+(?:u00[\da-f]{2}|[nrt"'\`])|%[\dA-F]{2}|&(?:quot|#\d+);|[^\w\s$]|[^\S\r\n]`,
    String.raw`|[\r\n](?:(?<=[:=|>,"'\`[({\r\n-]\s{1,40})|(?=\s{0,40}\\*["']?value\b))`,
    String.raw`|\b(?:is|was|string|str|Some|default|key|value)\b){1,40}`,
  ].join(""),
  "iy",
);

const OPENING = /(?:[bfru]{1,2}(?=["']))?(?<quote>\\*(?:"""|'''|["'`]))?/iy;

/** After these a quote closes the text whose last word is the name, as in `ask("Password: ")`. */
const AFTER_CLOSING_QUOTE = /[\s),;:\]}+>]|$/y;

/** Stands for a secret that is kept elsewhere, or that the reader is to fill in. */
const REFERENCE =
  /\$(?:\w|\[redacted\]){1,100}->|(?:\$(?:\w|\[redacted\]){1,100}|\$\{[^{}\n]{0,100}\}|\$?\{\{?[^{}"'`\n]{0,100}\}\}?|<[^<>"'`\n]{0,100}>|%\w|\[redacted\])(?=[\s"'`,;&|<>(){}[\]\\@]|$)/y;

const IN_WORD = String.raw`[^\s"'\`,;&|<>(){}[\]\\]|\[redacted\]`;
const WORD = new RegExp(`(?:${IN_WORD})+`, "y");
/** Names may stand in the value of another name without end, so only its beginning is looked at for each. */
const WORD_START = new RegExp(`(?:${IN_WORD}){1,64}`, "y");
/** Signs that part values belong to one where nothing follows that they could part. */
const VALUE = new RegExp(
  [
    String.raw`(?:${IN_WORD}|\\(?![nrtu"'\`\\/])`,
    String.raw`|[,;&|](?![\s"'\`,;&|[]|$|quot;|#|[\w.$-]{1,40}\\*["'\`]?[=:]))+`,
  ].join(""),
  "y",
);
const SHORTEST_VALUE = 3;
const LINE_END = /[ \t]{0,40}(?:[\r\n]|\\[nr]|#|$)/y;

/** Words that are names where `isName` matches behind them. Where they are often no secret's, a value has to show it. */
const names = (words: readonly string[], isName = /(?:)/y, isSure = true): SecretRule => ({
  words,
  find(text, _wordStart, wordEnd) {
    const secrets: Span[] = [];
    const nameEnd =
      endOfMatch(isName, text, wordEnd) === undefined ? undefined : endOfMatch(NAME_END, text, wordEnd);
    if (nameEnd === undefined) return secrets;
    let secret = givenValue(text, nameEnd, isSure);
    if (secret === undefined && isSure) secret = distantValue(text, nameEnd);
    while (secret) {
      secrets.push(secret);
      // Several secrets may share one name.
      secret = distantValue(text, secret.end, {isNext: true});
    }
    return secrets;
  },
});

/** The values that a text gives to names such as password, token or API key. */
export const NAMED_SECRETS: readonly SecretRule[] = [
  names(["token", "secret", "password", "passwort", "passwd", "passphrase", "passcode", "identified by"]),
  names(["pass", "psk", "pw", "pwd"], new RegExp(`(?<![a-z\\d]p(?:ass|sk|wd?))(?!${PATH_FOLLOWS})`, "iy")),
  names(["key"], new RegExp(`(?<=${SECRET_KEY})`, "iy")),
  names(["key"], /(?<=[a-z\d][ _.-]key)/iy, false),
];

/** The secret that a sign gives to the name; null when what it gives is none. */
function givenValue(text: string, nameEnd: number, isSure: boolean): Span | null | undefined {
  SIGN.lastIndex = nameEnd;
  const given = SIGN.exec(text)?.groups;
  if (given === undefined) return undefined;
  OPENING.lastIndex = SIGN.lastIndex;
  const quote = OPENING.exec(text)?.groups?.quote;
  const start = OPENING.lastIndex;
  if (endOfMatch(REFERENCE, text, start) !== undefined) return null;
  const word = text.slice(start, endOfMatch(WORD_START, text, start) ?? start);
  if (!isSure && !looksRandom(word)) return undefined;

  if (quote !== undefined) {
    const isClosing =
      given.nameQuote === undefined && endOfMatch(AFTER_CLOSING_QUOTE, text, start) !== undefined;
    if (isClosing) return undefined;
    const end = endOfQuotedValue(text, start, quote);
    return end - start < SHORTEST_VALUE || isNoSecret(text.slice(start, end)) ? null : {start, end};
  }

  const isVariable = text.endsWith(word, nameEnd) || isCall(text, start, word);
  if (word.length < SHORTEST_VALUE || isVariable || isNoSecret(word)) return undefined;
  const {sign, before, after, element} = given;
  const isTight = element !== undefined || (sign === "=" && before === "" && after === "");
  const isLastInLine =
    /^[a-z-]+$/.test(word) && endOfMatch(LINE_END, text, start + word.length) !== undefined;
  const isSecret =
    looksRandom(word) || looksUnusual(word) || isLastInLine || (isTight && /[\p{L}\d]/u.test(word));
  return isSecret ? {start, end: endOfMatch(VALUE, text, start) ?? start} : undefined;
}

/** A word near the name that looks like a secret. In quotes, or behind "is", it need not look much like one. */
function distantValue(text: string, from: number, {isNext = false} = {}): Span | undefined {
  DISTANCE.lastIndex = from;
  const distance = DISTANCE.exec(text);
  const start = DISTANCE.lastIndex;
  if (!distance || endOfMatch(REFERENCE, text, start) !== undefined) return undefined;
  const word = text.slice(start, endOfMatch(WORD_START, text, start) ?? start);
  const isPair = /^[a-z][\w-]*[:=]/i.test(word);
  if (isPair || !/^[\w$\u0080-\uffff]/.test(word) || isCall(text, start, word)) return undefined;
  const isHinted = !isNext && distance.groups?.rest === undefined && /["'`]$|\bis\s$/.test(distance[0]);
  const isSecret = looksRandom(word) || (isHinted && looksUnusual(word));
  return isSecret ? {start, end: endOfMatch(WORD, text, start) ?? start} : undefined;
}

const OPENING_BRACKET = /(?!\[redacted\])[([{]/y;
const isCall = (text: string, start: number, word: string) =>
  isIdentifier(word) && endOfMatch(OPENING_BRACKET, text, start + word.length) !== undefined;

/**
 * Where the quote that opened a value closes it, or the line ends. Quoting a quoted text doubles its backslashes and
 * escapes its quotes, so a quote that opened behind n backslashes closes behind n more than a multiple of 2n + 2.
 */
function endOfQuotedValue(text: string, start: number, quote: string): number {
  const depth = quote.search(/[^\\]/);
  const sign = quote.charAt(depth);
  const ends = new RegExp(`[${sign}\\n]`, "g");
  ends.lastIndex = start;
  for (let found = ends.exec(text); found; found = ends.exec(text)) {
    if (found[0] === "\n") return found.index;
    let value = found.index;
    while (value > start && text.charAt(value - 1) === "\\") value--;
    const backslashes = found.index - value;
    if (backslashes < depth) return value;
    const isDoubled = depth === 0 && text.charAt(found.index + 1) === sign;
    if (isDoubled) ends.lastIndex++;
    else if (backslashes % (2 * depth + 2) === depth) return found.index - depth;
  }
  return text.length;
}
