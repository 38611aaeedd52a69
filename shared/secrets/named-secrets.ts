import {isIdentifier, isNonSecret, looksRandom, looksUnusual} from "./likely-secrets.ts";
import {endOfMatch, endOfRepeats, type SecretRule} from "./secret-rule.ts";
import {REDACTED, type Span} from "./spans.ts";

/**
 * Secrets that are recognisable by the name before them. A value assigned directly to such a name is redacted:
 * `DB_PASSWORD=hunter2`. If the value is only nearby, as in `define("API_KEY", "…")`, or the name is ambiguous, the
 * value must also look like a secret.
 *
 * Redaction must be idempotent, so every bounded lookaround stops at `[`, the first character of the marker.
 */

const SECRET_KEY =
  "(?:access|account|admin|api|app|auth|client|deploy|encryption|hmac|license|master|preshared|private|secret|" +
  "service|shared|signing|storage|subscription)[ _.-]?key";
/** `PWD` usually holds the working directory. */
const PATH_FOLLOWS = String.raw`\\*["'\`]?[ \t]?[:=][ \t]?\\*["'\`]?(?:[~/$]|[a-z]:)`;

/** Rejects longer names such as `token-service-7d9f8b6c5`. */
const NAME_END = /(?:[_-]?\d+)?(?![a-rt-z\d.;)-]|s[a-z\d-])/iy;

const BLANKS = String.raw`[^\S\r\n]{0,40}`;
/** ANSI colours, as JSON and source code escape them. */
const COLORS = String.raw`(?:\\{1,8}(?:u001b|x1b|033|e)\[[\d;]{0,20}m){0,4}`;

/** `=`, `: ` and similar, `=>` after a quoted name, the `>` of an XML tag, or the space after `--name`. */
const ASSIGNMENT = new RegExp(
  [
    String.raw`(?<nameQuote>\\*["'\`])?[*_]{0,2}${COLORS}(?<before>${BLANKS})`,
    String.raw`(?:(?<sign>[?:+]?=(?![=~>])|:(?!:|//)|：)|(?<=["'\`]${BLANKS})=>`,
    String.raw`|(?<element>(?<=\w)>(?=[^\s<>[][^<>[]{1,200}</))|(?<=--[\w-]{1,40}\s{1,40}))`,
    `[*_]{0,2}${COLORS}(?<after>${BLANKS})`,
  ].join(""),
  "y",
);

/** What else may separate a name from its value: a name suffix, punctuation, escapes and filler words. */
const FILLER = new RegExp(
  [
    "(?<rest>s|_(?:base|dev|hash|id|live|new|old|prod|production|staging|test|value))?",
    String.raw`(?:\\{1,64}(?:u00[\da-f]{2}|[nrt"'\`])|%[\dA-F]{2}|&(?:quot|#\d+);|[^\w\s$]|[^\S\r\n]`,
    String.raw`|[\r\n](?:(?<=[:=|>,"'\`[({\r\n-]\s{1,40})|(?=\s{0,40}\\*["']?(?:value|default)\b))`,
    String.raw`|\b(?:is|was|string|str|Some|type|default|key|value|(?<=--)body|(?<=::)from)\b){1,40}`,
  ].join(""),
  "iy",
);

const OPENING = new RegExp(
  String.raw`${COLORS}(?:[bfru]{1,2}(?=["']))?(?<quote>\\*(?:"""|'''|["'\`]))?`,
  "iy",
);

/**
 * A quote followed by one of these closes a string that ends in the name, as in `ask("Password: ")`, unless it opens a
 * value such as `"+x7Kq2"`: a run without brackets, separators or a last operator before another quote.
 */
const AFTER_CLOSING_QUOTE =
  /(?![),;:\]}+>][^\s"'`(),;[\]{}]{4,200}(?:[\w!#$%@^~]|[A-Za-z\d+/]{12}={1,2})["'`])[\s),;:\]}+>]|$/y;

/** A variable reference or a placeholder. */
const REFERENCE =
  /\$(?:\w|\[redacted\]){1,100}->|(?:\$(?:\w|\[redacted\]){1,100}|\$\{[^{}\n]{0,100}\}|\$?\{\{?[^{}"'`\n]{0,100}\}\}?|<[^<>"'`\n]{0,100}>|%\w|\[redacted\])(?=[\s"'`,;&|<>(){}[\]\\@]|$)/y;

const IN_WORD = String.raw`[^\s"'\`,;&|<>(){}[\]\\]|\[redacted\]`;
const WORD = new RegExp(`(?:${IN_WORD}){1,1024}`, "y");
/** Only the start of a value is classified: `token:token:…` would otherwise be quadratic. */
const WORD_START = new RegExp(`(?:${IN_WORD}){1,64}`, "y");
/** A separator such as `,` or `&` is part of the value unless another field follows it. */
const VALUE = new RegExp(
  [
    String.raw`(?:${IN_WORD}|\\(?![nrtu"'\`\\/])`,
    String.raw`|[,;&|](?![\s"'\`,;&|[]|$|quot;|#|[\w.$-]{1,40}\\*["'\`]?[=:])){1,1024}`,
  ].join(""),
  "y",
);
/** Single quotes keep a `$` as it is, so only what is written like a variable counts as one. */
const LITERAL_DOLLAR = /(?<=')\$(?=\w{0,100}\d)(?=\w{0,100}[a-z])\w{5,100}'/y;
const MIN_VALUE_LENGTH = 3;
const LINE_END = /[ \t]{0,40}(?:[\r\n]|\\[nr]|#|$)/y;

/** An upper-case name, as environment variables have. */
const AFTER_ENV_NAME = /(?<=[A-Z]{2}_?\d{0,4})/y;
/** A word of letters that is not a constant, a type such as `SecretStr` or a variable such as `apiKey`. */
const PLAIN_WORD = /^(?![A-Z]+$|\w*(?:Str|String|Type)$|[a-z]\w*(?:Key|Password|Secret|Token)$)[A-Za-z]+$/;
const UNQUOTED_RUN = /[^\s"'`\\$][^\s"'`\\]{5,127}(?![^\s"'`\\])/y;
const QUOTED_RUN = /[^\s"'`\\]{6,128}(?=\\*["'`])/y;
/** The name of a variable or an option at the start of a word. A shell reads its value on to the next blank. */
const AFTER_SHELL_NAME = /(?<=[A-Z]{2}_?\d{0,4}|(?<![^\s"'`])[\w-]{1,40})/y;
/** Another field, or a bracket that was opened before the value. */
const CONTINUES_OUTSIDE = /[,;&|][\w.$-]{1,40}[=:]|^[^([{<]*[)\]}>]+[,;]?$/;

/** A rule for keywords that count as a name where `isName` matches at their end. */
const names = (words: readonly string[], isName = /(?:)/y, isUnambiguous = true): SecretRule => ({
  words,
  find(text, _wordStart, wordEnd) {
    const secrets: Span[] = [];
    const nameEnd =
      endOfMatch(isName, text, wordEnd) === undefined ? undefined : endOfMatch(NAME_END, text, wordEnd);
    if (nameEnd === undefined) return secrets;
    let secret = assignedValue(text, nameEnd, isUnambiguous);
    if (secret === undefined && isUnambiguous) secret = nearbyValue(text, nameEnd);
    while (secret) {
      secrets.push(secret);
      // Several secrets may share one name.
      secret = nearbyValue(text, secret.end, {isNext: true});
    }
    return secrets;
  },
});

/** Values assigned to names such as password, token or API key. */
export const NAMED_SECRETS: readonly SecretRule[] = [
  names(["token", "secret", "password", "passwort", "passwd", "passphrase", "passcode", "identified by"]),
  names(["pass", "psk", "pw", "pwd"], new RegExp(`(?<![a-z\\d]p(?:ass|sk|wd?))(?!${PATH_FOLLOWS})`, "iy")),
  names(["key"], new RegExp(`(?<=${SECRET_KEY})`, "iy")),
  names(["key"], /(?<=[a-z\d][ _.-]key)/iy, false),
];

/** Returns the secret assigned to a name, null if the value is known to be harmless, or undefined if undecided. */
function assignedValue(text: string, nameEnd: number, isUnambiguous: boolean): Span | null | undefined {
  ASSIGNMENT.lastIndex = nameEnd;
  const assignment = ASSIGNMENT.exec(text)?.groups;
  if (assignment === undefined) return undefined;
  OPENING.lastIndex = ASSIGNMENT.lastIndex;
  const quote = OPENING.exec(text)?.groups?.quote;
  const start = OPENING.lastIndex;
  const isReference =
    endOfMatch(REFERENCE, text, start) !== undefined && endOfMatch(LITERAL_DOLLAR, text, start) === undefined;
  if (isReference) return null;
  const word = text.slice(start, endOfMatch(WORD_START, text, start) ?? start);
  if (!isUnambiguous && !looksRandom(word)) return undefined;

  if (quote !== undefined) {
    const isClosing =
      assignment.nameQuote === undefined &&
      endOfMatch(AFTER_CLOSING_QUOTE, text, start) !== undefined &&
      !looksRandom(removeBrackets(text.slice(start, endOfMatch(QUOTED_RUN, text, start) ?? start)));
    if (isClosing) return undefined;
    const end = endOfQuotedValue(text, start, quote);
    return end - start < MIN_VALUE_LENGTH || isNonSecret(text.slice(start, end)) ? null : {start, end};
  }

  const {sign, before, after, element} = assignment;
  const isTight = element !== undefined || (sign === "=" && before === "" && after === "");
  const isEnvEntry = (isTight || sign === ":") && endOfMatch(AFTER_ENV_NAME, text, nameEnd) !== undefined;
  const isShellValue = isTight && endOfMatch(AFTER_SHELL_NAME, text, nameEnd) !== undefined;
  const bracketed = passwordWithBrackets(text, start, word, {isEnvEntry, isShellValue});
  if (bracketed) return bracketed;

  const isVariable = text.endsWith(word, nameEnd) || isCall(text, start, word);
  if (word.length < MIN_VALUE_LENGTH || isVariable || isNonSecret(word)) return undefined;
  const isLastInLine =
    (/^[a-z-]+$/.test(word) || (isEnvEntry && PLAIN_WORD.test(word))) &&
    endOfMatch(LINE_END, text, start + word.length) !== undefined;
  const isSecret =
    looksRandom(word) || looksUnusual(word) || isLastInLine || (isTight && /[\p{L}\d]/u.test(word));
  return isSecret ? {start, end: endOfRepeats(VALUE, text, start)} : undefined;
}

const removeBrackets = (value: string) => value.replace(/[(){}[\]<>]/g, "");

/** Distinguishes an unquoted password with brackets, such as `k9{Xq2}zP7`, from code such as `createToken(user)`. */
function passwordWithBrackets(
  text: string,
  start: number,
  word: string,
  {isEnvEntry, isShellValue}: {readonly isEnvEntry: boolean; readonly isShellValue: boolean},
): Span | undefined {
  const end = endOfMatch(UNQUOTED_RUN, text, start);
  if (end === undefined) return undefined;
  const value = text.slice(start, end);
  const withoutBrackets = removeBrackets(value);
  if (withoutBrackets === value || value.includes(REDACTED) || value.includes("</")) return undefined;
  // Outside minified code, a closing bracket is never followed directly by a letter or a digit.
  const continuesAfterBracket = /[)\]}][a-z\d]/i.test(value);
  const fillsLine = endOfMatch(LINE_END, text, end) !== undefined && !/[,;({[]$/.test(value);
  // A formatted call breaks its line right after the opening bracket.
  const isUnbalanced =
    continuesAfterBracket ||
    /[^=-]>[a-z\d]/i.test(value) ||
    value.split(/[([{<]/).length > value.split(/[)\]}>]/).length;
  if (fillsLine && isUnbalanced && looksUnusual(withoutBrackets)) return {start, end};
  const isShellPassword =
    isShellValue &&
    !CONTINUES_OUTSIDE.test(value) &&
    (continuesAfterBracket ||
      looksRandom(withoutBrackets) ||
      (isUnbalanced && !isCall(text, start, word) && looksUnusual(withoutBrackets)));
  if (isShellPassword) return {start, end};
  const isPassword =
    fillsLine && isEnvEntry
      ? continuesAfterBracket ||
        looksRandom(withoutBrackets) ||
        (!isIdentifier(word) && looksUnusual(withoutBrackets))
      : continuesAfterBracket && /\d/.test(value) && !/[,;=:?]|^[^([{]*[)\]}]/.test(value);
  return isPassword ? {start, end} : undefined;
}

/** Finds a word near the name that looks like a secret. The bar is lower in quotes or after "is". */
function nearbyValue(text: string, from: number, {isNext = false} = {}): Span | undefined {
  FILLER.lastIndex = from;
  const filler = FILLER.exec(text);
  const start = FILLER.lastIndex;
  if (!filler || endOfMatch(REFERENCE, text, start) !== undefined) return undefined;
  const word = text.slice(start, endOfMatch(WORD_START, text, start) ?? start);
  // The padding of base64 is not a pair.
  const isPair = /^[a-z][\w-]*(?::|=(?!=?$))/i.test(word);
  if (isPair || !/^[\w$\u0080-\uffff]/.test(word)) return undefined;
  const isHinted =
    !isNext && filler.groups?.rest === undefined && /["'`]$|\bis:?\s$|\bvalue:\s$/.test(filler[0]);
  const whole = isHinted ? endOfWholeValue(text, start) : undefined;
  const value = whole === undefined ? word : removeBrackets(text.slice(start, whole));
  const mayBeCall = isCall(text, start, word);
  if (mayBeCall && whole === undefined) return undefined;
  const isSecret = looksRandom(value) || (isHinted && !mayBeCall && looksUnusual(value));
  return isSecret ? {start, end: whole ?? endOfRepeats(WORD, text, start)} : undefined;
}

/** Returns the end of a password with brackets that fills its quotes or the rest of its line. */
function endOfWholeValue(text: string, start: number): number | undefined {
  const isQuoted = /["'`]/.test(text.charAt(start - 1));
  const end = endOfMatch(isQuoted ? QUOTED_RUN : UNQUOTED_RUN, text, start);
  if (end === undefined || text.slice(start, end).includes(REDACTED)) return undefined;
  return isQuoted || endOfMatch(LINE_END, text, end) !== undefined ? end : undefined;
}

const OPENING_BRACKET = /(?!\[redacted\])[([{]/y;
const isCall = (text: string, start: number, word: string) =>
  isIdentifier(word) && endOfMatch(OPENING_BRACKET, text, start + word.length) !== undefined;

/**
 * Returns the index of the closing quote, or of the end of the line. Each level of escaping doubles backslashes and
 * escapes quotes, so a quote opened after n backslashes closes after n (mod 2n + 2) of them.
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
