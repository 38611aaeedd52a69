import {endOfMatch, type SecretRule, spanAt} from "./secret-rule.ts";

/** A credential that follows one of the words and what leads from there to it. */
const behind = (words: readonly string[], lead: RegExp, credential: RegExp): SecretRule => ({
  words,
  find: (text, _wordStart, wordEnd) => spanAt(credential, text, endOfMatch(lead, text, wordEnd)),
});

/** What parts a header's name from its value, in the header itself, in program text and in saved requests. */
const HEADER_SIGN = String.raw`(?:\\*["'\`][ \t]*,|\\*["'\`]?[ \t]*[:=](?!//))[ \t]*(?:\\*["']value\\*["'][ \t]*:[ \t]*)?\\*["'\`]?`;
const SCHEME = String.raw`(?:api-?key|basic|bearer|digest|dpop|key|negotiate|token)(?:[ \t]|%20)+`;
const AUTHORIZATION = ["authorization", "_auth", '"auth'];
const ADDRESS = ["://", String.raw`:\/\/`];

/** Credentials that show by their place: in a header, in an address or on a command line. */
export const PLACED_CREDENTIALS: readonly SecretRule[] = [
  behind(AUTHORIZATION, new RegExp(HEADER_SIGN + SCHEME, "iy"), /(?=\w)[^\s"'`\\,;{}()]{4,}/y),
  // Without a scheme it may be prose, which has no digits, or the address of some.
  behind(
    AUTHORIZATION,
    new RegExp(HEADER_SIGN, "iy"),
    /(?=[\w.~+/=|:-]{0,40}\d)(?!https?:\/\/)[\w.~+/=|:-]{12,}/y,
  ),
  behind(["bearer"], /(?:[ \t]|%20)+/y, /[\w.~+/=|:-]{16,}/y),
  behind(
    ["cookie"],
    new RegExp(String.raw`${HEADER_SIGN}(?:\[(?!redacted)\\*["'\`]?)?`, "iy"),
    /[^\s=;,"'`\\(){}[]+=[^\s;,"'`\\(){}]*(?:; ?[^\s;,"'`\\(){}]+)*/y,
  ),

  // Name and password, or a token in the place of both; but no mere name, and no port.
  behind(
    ADDRESS,
    /(?=:?\w)(?=[^\s/?#@"'`<>\\[{]*:(?!\d{1,5}[/?#])|[\w-]{20,}@)/y,
    /(?:[^\s/?#"'`<>\\[{]+|[^\s@"'`<>\\[{]{1,60})(?=@)/y,
  ),
  // Parts of addresses that let anybody post into a chat, and signatures that open one to everybody.
  behind(["hooks.slack.com/services"], /\//y, /[\w/]{20,}/y),
  behind(["/webhooks/"], /\d{10,}\//y, /[\w-]{40,}/y),
  behind(["/bot"], /\d{8,}:/y, /[\w-]{33,}/y),
  behind(["sig=", "signature="], /(?<=[?&](?:X-Amz-)?\w+=)/iy, /[\w%]{30,}/y),

  // `curl -u name:password`. Users of containers go by two numbers.
  behind(
    ["-u ", "-a ", "-user"],
    /(?<=\s-{1,2}(?:[au] |(?:proxy-)?user))[ \t=]*["'`]?(?!\d+:\d)/y,
    /\w[\w.@+-]*:[^\s"'`:[]+/y,
  ),
  // `mysql -ppassword` and `sshpass -p password`.
  behind(["-p"], /(?<=mysql[^\r\n|;&[]{0,80}\s-p)["'`]?/y, /[^\s"'`$[][^\s"'`]{2,}/y),
  behind(
    ["-p"],
    /(?<=(?:sshpass|docker login)[^\r\n|;&[]{0,80}\s-p)[ \t]*["'`]?/y,
    /[^\s"'`$[][^\s"'`]{2,}/y,
  ),
];
