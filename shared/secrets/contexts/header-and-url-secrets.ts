import {atLeast, endOfMatch, type SecretRule, spanAt} from "../secret-rule.ts";

/** A rule for a credential that follows a keyword and a separator. */
const after = (
  words: readonly string[],
  separator: RegExp,
  credential: RegExp,
  tail?: RegExp,
): SecretRule => ({
  words,
  find: (text, _wordStart, wordEnd) => spanAt(credential, text, endOfMatch(separator, text, wordEnd), tail),
});

const sticky = (source: string) => new RegExp(source, "y");

/** Separates a header's name from its value in raw HTTP, in source code and in HAR files. */
const HEADER_SEPARATOR = String.raw`(?:\\*["'\`][ \t]*,|\\*["'\`]?[ \t]*[:=](?!//))[ \t]*(?:\\*["']value\\*["'][ \t]*:[ \t]*)?\\*["'\`]?`;
const SCHEME = String.raw`(?:api-?key|basic|bearer|digest|dpop|key|negotiate|token)(?:[ \t]|%20){1,200}`;
const TOKEN_CHARACTER = String.raw`[\w.~+/=|:-]`;
const AUTHORIZATION = ["authorization", "_auth", '"auth'];
/** The data source names of Go's drivers have no scheme. */
const DSN_PASSWORD = /(?<=(?<![\w.-])[\w.-]{1,60}:(?<password>[^\s"'`[]{1,100}))/y;
const URL_SCHEME_END = ["://", String.raw`:\/\/`];

/**
 * Credentials that are recognisable by their position in a header or a URL, and the seed phrases of wallets.
 * A change makes copied conversations start over: see `secret-search.ts`.
 */
export const HEADER_AND_URL_SECRETS: readonly SecretRule[] = [
  after(
    AUTHORIZATION,
    new RegExp(HEADER_SEPARATOR + SCHEME, "iy"),
    /\w[^\s"'`\\,;{}()]{3}[^\s"'`\\,;{}()]*/y,
  ),
  // Without a scheme, require a digit and reject URLs, so that prose does not match.
  after(
    AUTHORIZATION,
    new RegExp(HEADER_SEPARATOR, "iy"),
    sticky(String.raw`(?=${TOKEN_CHARACTER}{0,40}\d)(?!https?://)${atLeast(12, TOKEN_CHARACTER)}`),
  ),
  after(["bearer"], /(?:[ \t]|%20){1,200}/y, sticky(atLeast(16, TOKEN_CHARACTER))),
  after(
    ["cookie"],
    new RegExp(String.raw`${HEADER_SEPARATOR}(?:\[(?!redacted)\\*["'\`]?)?`, "iy"),
    /[^\s=;,"'`\\(){}[]{1,128}=[^\s;,"'`\\(){}]*/y,
    /; ?[^\s;,"'`\\(){}]+|[()](?=[\w%.])[^\s;,"'`\\(){}]*/y,
  ),

  // URL userinfo: `user:password` or a token, but not a bare user name or `host:port`.
  after(
    URL_SCHEME_END,
    /(?=:?[\w%])(?=[^\s/?#@"'`<>\\[{]*:(?!\d{1,5}[/?#])|[\w-]{20}[\w-]*@)/y,
    /(?:[^\s/?#"'`<>\\[{]+|[^\s@"'`<>\\[{]{1,60})(?=@)/y,
  ),
  // `ada:…@tcp(db.test:3306)/main`
  {
    words: ["@tcp(", "@unix("],
    find(text, start) {
      DSN_PASSWORD.lastIndex = start;
      const password = DSN_PASSWORD.exec(text)?.groups?.password ?? "";
      return password === "" ? [] : [{start: start - password.length, end: start}];
    },
  },
  // Chat webhooks, bot URLs and signed URLs.
  after(
    ["hooks.slack.com", "hooks.slack-gov.com"],
    /\\*\/[a-z]{1,20}\\*\//y,
    /(?=[\w/\\-]{20})[\w-]+/y,
    /\\*\/[\w-]+/y,
  ),
  after(["/webhooks/"], /\d{10,30}\//y, /[\w-]{40}[\w-]*/y),
  after(["/bot"], /\d{8,30}:/y, /[\w-]{33}[\w-]*/y),
  after(["sig=", "signature="], /(?<=[?&](?:X-Amz-)?\w{1,40}=)/iy, /[\w%]{30}[\w%]*/y),

  // The words from which the keys of a wallet are derived.
  after(
    ["mnemonic", "seed phrase", "recovery phrase"],
    /["'`]?[ \t]{0,8}[:=][ \t]{0,8}["'`]?/y,
    /(?:[a-z]{3,8} ){11,23}[a-z]{3,8}/y,
  ),
];
