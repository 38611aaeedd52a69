import {endOfMatch} from "../secret-rule.ts";

/** The names that announce a secret. A change makes copied conversations start over: see `secret-search.ts`. */

export interface SecretName {
  readonly words: readonly string[];
  /** Must match where the word ends. */
  readonly isName: RegExp;
  /** An ambiguous name only counts with a random value. */
  readonly isAmbiguous?: boolean;
  /** The value is one word, unlike the texts of `{"pass": "All tests pass"}`. */
  readonly isOneWord?: boolean;
}

const SECRET_KEY =
  "(?:access|account|admin|api|app|auth|client|deploy|encryption|hmac|license|master|preshared|private|secret|" +
  "service|shared|signing|storage|subscription)[ _.-]?key";
const HARMLESS_KEY = "(?:cache|foreign|idempotency|object|partition|primary|public|query|row|sort)[ _.-]?key";
/** In `cache_key: token:4f3c2b1a`, `token` is part of a value. */
const IN_HARMLESS_KEY = String.raw`${HARMLESS_KEY}\\*["']?\s?[:=]\s?\\*["']?[\w:.-]{0,40}`;
/** `PWD` usually holds the working directory. */
const WORKING_DIRECTORY = String.raw`pwd\\*["'\`]?[ \t]?[:=][ \t]?\\*["'\`]?(?:[~/]|[a-z]:)`;

export const SECRET_NAMES: readonly SecretName[] = [
  {
    words: [
      "token",
      "secret",
      "password",
      "passwd",
      "passphrase",
      "passcode",
      // Frequent typing errors, and the pattern of `expect` scripts.
      ...["pasword", "passwrod", "passowrd", "passwrd", "assword"],
      "recovery code",
      "backup code",
    ],
    isName: new RegExp(`(?<!${IN_HARMLESS_KEY})`, "iy"),
  },
  {words: ["passwort", "kennwort", "wachtwoord", "mot de passe", "senha"], isName: /(?!\w)/y},
  {words: ["contrase"], isName: /ñas?/iy},
  {words: ["identified by"], isName: /(?=\s{1,8}\\*["'])/y},
  {
    words: ["pass", "psk", "pw", "pwd"],
    isName: new RegExp(
      `(?<=(?:(?<![a-z\\d])|(?<=\\\\[nrt])|(?<=require|admin|key|root|smtp|store|user))(?!${WORKING_DIRECTORY})p(?:ass|sk|wd?))`,
      "iy",
    ),
    isOneWord: true,
  },
  // The command of Redis and of mail servers.
  {words: ["auth"], isName: /(?<=(?<![\w"'`.-]|\\[nrt])AUTH)(?= [^ ])|(?<=REDIS_AUTH)/y, isOneWord: true},
  {words: ["key"], isName: new RegExp(`(?<=${SECRET_KEY})`, "iy")},
  {words: ["key"], isName: new RegExp(`(?<=[a-z\\d][ _.-]key)(?<!${HARMLESS_KEY})`, "iy"), isAmbiguous: true},
];

/** Rejects longer names such as `token-service-7d9f8b6c5`, but not `"password-input"` and `passwordInput`. */
const NAME_END =
  /(?:[_ -]?(?:again|confirm(?:ation)?|repeat))?(?:[_-]?\d+)?(?:(?=-[a-z-]{1,30}["'\]])|(?=(?:box|element|field|input)\b)|(?![a-rt-z\d.;)-]|s[a-z\d-]))/iy;

export const endOfName = (text: string, wordEnd: number): number | undefined =>
  endOfMatch(NAME_END, text, wordEnd);
