import type {Span} from "./spans.ts";

const NAME =
  "(?:passw(?:or)?d|passphrase|secret|token|authorization|[_-]pass|[;_-]pwd|" +
  "(?:api|access|secret|private|signing|encryption)[_-]?key(?:[_-]?base)?)";

/**
 * A secret's name up to its value: `name=`, `"name": `, `--name `, with quotes escaped at any depth. The sign after the
 * name comes first, because it is quick to find; the name is then read backwards from it.
 */
const NAMED = new RegExp(
  `--(?:[a-z]+-){0,3}${NAME}[ \\t]+|` +
    `(?:=(?!=)>?|:=?(?!:))(?<=${NAME}(?<nameEnd>\\\\*["'\`])?(?<before>[ \\t]*)(?<sign>=>?|:=?))(?<after>[ \\t]*)`,
  "gi",
);

/** What may stand between a name and the secret itself: a quote, and words such as Bearer. */
const OPENING =
  /(?:[bfru]{1,2}(?=["']))?(?<quote>\\*["'`])?(?<scheme>(?:bearer|basic|token|digest)[ \t]+)?/iy;

/** Stands for a secret that is kept elsewhere, or that the reader is to fill in. */
const REFERENCE =
  /(?:\$\w{1,100}|\$\{[^{}\n]{0,100}\}|\$?\{\{?[^{}"'`\n]{0,100}\}\}?|<[^<>"'`\n]{0,100}>|%\w|\[redacted\])(?=[\s"'`,;&@)\\]|$)/y;

/** After these a quote closes the text whose last word is the name, as in `ask("Password: ")`. */
const AFTER_CLOSING_QUOTE = /[\s),;:\]}+>]|$/y;

const BARE_VALUE = /[^\s"'`,;&|<>(){}[\]\\]+/y;
const BARE_VALUE_START = /[^\s"'`,;&|<>(){}[\]\\]{1,60}/y;
const LINE_END = /[ \t]*(?:[\r\n]|\\[nr]|$)/y;
const TYPE_OR_SETTING =
  /^(?:any|bool|boolean|bytes?|false|False|never|nil|none|None|null|number|object|optional|read|required|str|string|text|true|True|undefined|unknown|void|write)$/;

/** The values that a text gives to names such as password, token or API key. */
export function* namedSecretSpans(text: string): Generator<Span> {
  NAMED.lastIndex = 0;
  for (let named = NAMED.exec(text); named; named = NAMED.exec(text)) {
    const {nameEnd, before, sign, after} = named.groups ?? {};
    // An arrow gives a value to a quoted name; after a bare one it begins a function.
    if (sign === "=>" && nameEnd === undefined) continue;
    OPENING.lastIndex = NAMED.lastIndex;
    const {quote, scheme} = OPENING.exec(text)?.groups ?? {};
    const start = OPENING.lastIndex;
    if (matchAt(REFERENCE, text, start) !== undefined) continue;
    let end = start;
    if (quote === undefined) {
      const isAssigned = scheme !== undefined || (sign === "=" && before === "" && after === "");
      if (isBareSecret(text, start, isAssigned)) end += matchAt(BARE_VALUE, text, start)?.length ?? 0;
    } else if (nameEnd !== undefined || matchAt(AFTER_CLOSING_QUOTE, text, start) === undefined)
      end = endOfQuotedValue(text, start, quote);
    if (end === start) continue;
    yield {start, end};
    NAMED.lastIndex = end;
  }
}

/**
 * Whether what follows a name without quotes is a secret and not a word of prose or program text. Only its beginning
 * is looked at: a name may stand in the value that another name was given.
 */
function isBareSecret(text: string, start: number, isAssigned: boolean): boolean {
  const value = matchAt(BARE_VALUE_START, text, start);
  if (value === undefined || !/[A-Za-z\d]/.test(value) || TYPE_OR_SETTING.test(value)) return false;
  const end = start + value.length;
  const isCall = /[([{]/.test(text.charAt(end));
  if (isCall) return false;
  if (isAssigned) return true;
  if (/^[a-z-]+$/.test(value)) return matchAt(LINE_END, text, end) !== undefined;
  return value.length >= 6 && /[\d!#$%@^*+=~]/.test(value);
}

/**
 * Where the quote that opened a value closes it, or the line ends. Quoting a quoted text doubles its backslashes and
 * escapes its quotes, so a quote that opened behind n backslashes closes behind n more than a multiple of 2n + 2.
 */
function endOfQuotedValue(text: string, start: number, quote: string): number {
  const depth = quote.length - 1;
  const ends = new RegExp(`[${quote.charAt(depth)}\\n]`, "g");
  ends.lastIndex = start;
  for (let found = ends.exec(text); found; found = ends.exec(text)) {
    if (found[0] === "\n") return found.index;
    let value = found.index;
    while (value > start && text.charAt(value - 1) === "\\") value--;
    const backslashes = found.index - value;
    if (backslashes < depth) return value;
    if (backslashes % (2 * depth + 2) === depth) return found.index - depth;
  }
  return text.length;
}

function matchAt(pattern: RegExp, text: string, index: number): string | undefined {
  pattern.lastIndex = index;
  return pattern.exec(text)?.[0];
}
