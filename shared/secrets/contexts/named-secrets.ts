import {Appearance, appearanceOf, isNotation, unquotedAppearance} from "../formats/appearance.ts";
import {endOfMatch, type SecretRule} from "../secret-rule.ts";
import type {Span} from "../spans.ts";
import {secretsInColumn} from "./columns.ts";
import {endOfName, SECRET_NAMES, type SecretName} from "./secret-names.ts";
import {linkedValue, nextValue} from "./value-links.ts";
import {COLORS, isOrdinary, spanOf, type Value, valueAt} from "./values.ts";

const {harmless, word, unusual, random} = Appearance;

/** Secrets that are recognisable by their name: assigned to it, in its column, close behind it, or just before it. */
export const NAMED_SECRETS: readonly SecretRule[] = SECRET_NAMES.map(name => ({
  words: name.words,
  find(text, wordStart, wordEnd) {
    const end = endOfMatch(name.isName, text, wordEnd);
    if (end === undefined) return [];
    const column = name.isAmbiguous ? [] : secretsInColumn(text, end);
    if (column.length > 0) return column;
    const nameEnd = endOfName(text, end);
    if (nameEnd === undefined) return [];
    const assigned = assignedValue(text, nameEnd, name);
    if (assigned === null || (assigned === undefined && name.isAmbiguous)) return [];
    const secrets: Span[] = [];
    for (let secret = assigned ?? linkedValue(text, nameEnd); secret; ) {
      const span = spanOf(text, secret);
      secrets.push(span);
      secret = nextValue(text, span.end);
    }
    return secrets.length > 0 ? secrets : secretBefore(text, wordStart);
  },
}));

/** `Summer2024 is the password`, `use Summer2024 as admin password` */
const BEFORE_NAME =
  /(?<=(?<value>[^\s"'`\\]{6,64})(?<rest>\\*["'`]?[ \t](?:as|is)(?:[ \t](?:an?|its|my|our|the|your))?(?:[ \t](?:admin|database|login|new|root|test|user)){0,3}[ \t]))/iy;

function secretBefore(text: string, nameStart: number): readonly Span[] {
  BEFORE_NAME.lastIndex = nameStart;
  const {value = "", rest = ""} = BEFORE_NAME.exec(text)?.groups ?? {};
  const end = nameStart - rest.length;
  return appearanceOf(value) >= unusual && !isNotation(value) ? [{start: end - value.length, end}] : [];
}

const BLANKS = String.raw`[^\S\r\n]{0,40}`;
const QUOTE = String.raw`\\*["'\`]`;

/** `=`, `: ` and similar, `=>` after a quoted name, the `>` of an XML tag, or the space after `--name`. */
const ASSIGNMENT = new RegExp(
  [
    String.raw`(?<nameQuote>${QUOTE})?\]?[*_]{0,2}${COLORS}(?<before>${BLANKS})(?:\[(?!redacted)[\w*.=-]{0,20}\] ?){0,4}`,
    String.raw`(?:(?<sign>[?:+]?=(?![=~>])|:(?!:|//)|：)|(?<=["'\`]${BLANKS})=>`,
    String.raw`|(?<element>(?<=\w)>(?=[^\s<>[][^<>[]{1,200}</))|(?<option>(?<=--[\w-]{1,40}\s{1,40})))`,
    `[*_]{0,2}${COLORS}(?<after>${BLANKS})`,
  ].join(""),
  "y",
);

/** A variable of a shell or a configuration file. */
const AFTER_ENV_NAME = /(?<=[A-Z]{2}_?\d{0,4})/y;
/** The name of a variable or an option at the start of a word. A shell reads its value on to the next blank. */
const AFTER_SHELL_NAME = /(?<=[A-Z]{2}_?\d{0,4}|(?<![^\s"'`])[\w-]{1,40})/y;
const LINE_END = /[ \t]{0,40}(?:[\r\n]|\\[nr]|#|$)/y;
/** A word of letters that is not a constant, a type such as `SecretStr` or a variable such as `apiKey`. */
const PLAIN_WORD = /^(?![A-Z]+$|\w*(?:Str|String|Type)$|[a-z]\w*(?:Key|Password|Secret|Token)$)[A-Za-z]+$/;
const MIN_LENGTH = 3;

/** Returns the value assigned to a name, null if it is harmless, or undefined if nothing is assigned. */
function assignedValue(
  text: string,
  nameEnd: number,
  {isAmbiguous, isOneWord}: SecretName,
): Value | null | undefined {
  ASSIGNMENT.lastIndex = nameEnd;
  const assignment = ASSIGNMENT.exec(text)?.groups;
  if (assignment === undefined) return undefined;
  const value = valueAt(text, ASSIGNMENT.lastIndex);
  if (!value) return value;
  if (isAmbiguous) return value.appearance >= random && !isOrdinary(text, value) ? value : undefined;
  if (value.quotedEnd !== undefined) {
    if (isOneWord && /\s/.test(value.text)) return null;
    if (assignment.nameQuote === undefined && isAfterClosingQuote(value)) return undefined;
    return value.appearance > harmless && value.text.length >= MIN_LENGTH ? value : null;
  }

  const {sign, before, after, element, option} = assignment;
  const isTight = element !== undefined || (sign === "=" && before === "" && after === "");
  const isEnvEntry = (isTight || sign === ":") && endOfMatch(AFTER_ENV_NAME, text, nameEnd) !== undefined;
  const isShellValue = isTight && endOfMatch(AFTER_SHELL_NAME, text, nameEnd) !== undefined;
  const fillsLine = endOfMatch(LINE_END, text, value.start + value.text.length) !== undefined;
  // Anywhere else, brackets are more likely to be code.
  const isData = option !== undefined || isEnvEntry || isShellValue || fillsLine;
  if (!isData && sign === ":" && isOrdinary(text, value)) return undefined;
  if (!isData && /[()[\]{}<>]/.test(value.text) && (value.appearance < random || /[,;=:?]/.test(value.text)))
    return undefined;
  if (value.text.length < MIN_LENGTH || text.endsWith(value.text, nameEnd)) return undefined;
  const isWord =
    isTight || (fillsLine && (/^[a-z-]+$/.test(value.text) || (isEnvEntry && PLAIN_WORD.test(value.text))));
  return value.appearance >= (isWord ? word : unusual) ? value : undefined;
}

/** Whether a quote closes a string that ends in the name, as in `ask("Password: ")` and `"token=" + token`. */
const isAfterClosingQuote = ({text}: Value) =>
  /^[\s),;:\]}+>]/.test(text) && (/\s/.test(text) || unquotedAppearance(text) < unusual);
