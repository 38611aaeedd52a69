import {Appearance} from "../formats/appearance.ts";
import {endOfMatch, type SecretRule} from "../secret-rule.ts";
import type {Span} from "../spans.ts";
import {spanOf, valueAfter} from "./values.ts";

/**
 * Conspicuous values that no name announces, but the account, the call or the form field before them.
 * A change makes copied conversations start over: see `secret-search.ts`.
 */

const {unusual} = Appearance;

const behind = (words: readonly string[], link: RegExp): SecretRule => ({
  words,
  find(text, _start, end) {
    const value = valueAfter(link, text, end, unusual);
    return value ? [spanOf(text, value)] : [];
  },
});

const MARKUP = String.raw`[*_"'\`]{0,3}`;
/** `ada / …`, `ada:…`, `**ada** and **…**` */
const PAIR = String.raw`${MARKUP}(?: / |/| ?: ?| and (?:password )?)(?:\*\*|__)?`;

/** The rest of a function's name: `create_user(`, `Credentials::new(` */
const CALL = /\w{0,30}(?:::\w{1,20})?\(|=\(/y;
const STRING = String.raw`\\*["'\`][^"'\`\r\n]{0,100}["'\`]`;
const ARGUMENT = new RegExp(
  String.raw`(?:[^,;()"'\`\\\r\n]|\([^()\r\n]{0,60}\)|${STRING}){0,120},\s{0,40}`,
  "y",
);
/** `"…"`, or wrapped as in `Some("…")`. */
const LITERAL = /(?:[\w.:&[\]]{1,30}\()?(?=[bfru]{0,2}\\*["'`])/iy;
const MAX_ARGUMENTS = 6;

/** A rule for the strings among the arguments of calls to functions whose names contain a word. */
const argumentsOf = (words: readonly string[]): SecretRule => ({
  words,
  find(text, _start, end) {
    const secrets: Span[] = [];
    let index = endOfMatch(CALL, text, end);
    for (let count = 0; index !== undefined && count < MAX_ARGUMENTS; count++) {
      const value = valueAfter(LITERAL, text, index, unusual);
      if (value) secrets.push(spanOf(text, value));
      index = endOfMatch(ARGUMENT, text, index);
    }
    return secrets;
  },
});

export const UNNAMED_SECRETS: readonly SecretRule[] = [
  // But not `git@github.com:…`.
  behind(["@"], new RegExp(String.raw`[\w-]{1,60}(?:\.[\w-]{1,60}){1,5}(?!:\S)${PAIR}`, "y")),
  behind(
    ["creds", "credentials", "login", "log in", "signin", "sign in"],
    new RegExp(String.raw`(?: [a-z]{1,12}){0,5}:? ${MARKUP}[\w.@+-]{1,60}${PAIR}`, "iy"),
  ),
  // `.pgpass` files, and `htpasswd -b users ada Summer2024`.
  behind([":5432:"], /[\w*-]{1,60}:[\w*-]{1,60}:/y),
  behind(["htpasswd"], / -\w{0,5}b\w{0,5} [^\s-]\S{0,100} [\w.@-]{1,60} /y),
  argumentsOf([
    ...["auth", "connect", "credential", "ftp", "ldap", "login", "mysqli", "password", "pdo", "smtp", "user"],
    ...["sign_in", "signin", "cipher", "crypt", "fernet", "hash", "hmac", "sign", "verify"],
  ]),

  // A form field without a label, as some browser tools describe it.
  behind(
    ["uid"],
    /(?<=\{\s{0,20}\\*"uid)\\*"\s{0,4}:\s{0,4}\\*"[\w-]{1,20}\\*",\s{0,20}\\*"value\\*":\s{0,4}/y,
  ),
  behind(["action"], /\\*"\s{0,4}:\s{0,4}\\*"type\\*",\s{0,20}\\*"text\\*":\s{0,4}/y),
];
