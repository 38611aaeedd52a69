import {atLeast, endOfMatch, type SecretRule, spanAt} from "./secret-rule.ts";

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
const URL_SCHEME_END = ["://", String.raw`:\/\/`];

/** Credentials that are recognisable by their position in a header, a URL or a command line. */
export const CONTEXTUAL_CREDENTIALS: readonly SecretRule[] = [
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
    /; ?[^\s;,"'`\\(){}]+/y,
  ),

  // URL userinfo: `user:password` or a token, but not a bare user name or `host:port`.
  after(
    URL_SCHEME_END,
    /(?=:?\w)(?=[^\s/?#@"'`<>\\[{]*:(?!\d{1,5}[/?#])|[\w-]{20}[\w-]*@)/y,
    /(?:[^\s/?#"'`<>\\[{]+|[^\s@"'`<>\\[{]{1,60})(?=@)/y,
  ),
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

  // `curl -u name:password`. `docker run -u 1000:1000` is not a credential.
  after(
    ["-u ", "-a ", "-user"],
    /(?<=\s-{1,2}(?:[au] |(?:proxy-)?user))[ \t=]*["'`]?(?!\d+:\d)/y,
    /\w[\w.@+-]*:[^\s"'`:[]+/y,
  ),
  // `mysql -ppassword` and `sshpass -p password`.
  after(["-p"], /(?<=mysql[^\r\n|;&[]{0,80}\s-p)["'`]?/y, /[^\s"'`$[][^\s"'`][^\s"'`]+/y),
  after(
    ["-p"],
    /(?<=(?:sshpass|docker login)[^\r\n|;&[]{0,80}\s-p)[ \t]*["'`]?/y,
    /[^\s"'`$[][^\s"'`][^\s"'`]+/y,
  ),
];
