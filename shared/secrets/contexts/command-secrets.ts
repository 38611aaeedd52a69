import {Appearance} from "../formats/appearance.ts";
import {endOfMatch, type SecretRule} from "../secret-rule.ts";
import type {Span} from "../spans.ts";
import {spanOf, valueAt} from "./values.ts";

/**
 * Secrets that are recognisable by the command that receives them.
 * A change makes copied conversations start over: see `secret-search.ts`.
 */

/** Commands that save a secret in a store. */
const SECRET_STORE = "secrets? (?:add|create|put|set|versions add)|secretsmanager|put-parameter";

/** Short options that take a password. A space at the end means that the value is a word of its own. */
const PASSWORD_OPTIONS: readonly (readonly [option: string, programs: string])[] = [
  ["-p ", String.raw`sshpass|login|mongo\w*|cqlsh`],
  ["-p", String.raw`sshpass|mysql\w*|mariadb\w*|7z\w?|rar|unrar`],
  ["-N ", "ssh-keygen"],
  ["-P ", "zip|unzip|sqlcmd"],
  ["-a ", "redis-cli"],
  ["-w ", String.raw`ldap\w+`],
  ["/p:", String.raw`\w?freerdp`],
  ...["--value ", "--body ", "--data ", "--secret-string "].map(option => [option, SECRET_STORE] as const),
];
/** Options that take `name:password` or `name%password`. */
const ACCOUNT_OPTIONS: readonly (readonly [option: string, programs: string])[] = [
  ["-a ", "http"],
  ["-U ", String.raw`smb\w+|rpcclient|net`],
];
/** But not a group by its number, a server or a file on one. */
const IS_ACCOUNT = /^(?!\+%|\d+:\d|(?:localhost|[\w-]+\.[\w.-]+):\d+$|\S+:[~.]?\/[a-z])[\w.@+-]+[:%]./;
/**
 * The user of `curl`, also as in `curl -sSu`. The command may be far away or on another line, so it is not checked.
 * But containers have a user and a group, and rsync has servers.
 */
const USER_OPTION =
  /(?:-(?:proxy-)?user|[A-Za-z]{0,8}u)[ \t=]{1,8}(?<!(?:docker|nerdctl|podman|rsync)(?:-compose)?[ \t](?:(?!curl)[^\r\n|;&]|\\\r?\n){0,1000})/y;

/** What may stand between a command and its option, or its input. */
const ARGUMENTS = String.raw`\b[^\r\n|;&]{0,120}`;

const optionRule =
  (isValue: RegExp) =>
  ([option, programs]: readonly [string, string]): SecretRule => {
    const isOption = new RegExp(String.raw`(?<=\b(?:${programs})${ARGUMENTS}\s${option.trim()})`, "y");
    const separator = option.endsWith(" ") ? /[ \t=]{1,8}/y : /(?=\S)/y;
    return {
      words: [` ${option.trim().toLowerCase()}`],
      find(text, _start, end) {
        const start =
          endOfMatch(isOption, text, end) === undefined ? undefined : endOfMatch(separator, text, end);
        return start === undefined ? [] : secretAt(text, start, isValue);
      },
    };
  };

/** Commands that read a secret from their standard input. */
const READER = String.raw`\bsudo[^\r\n|;&]{0,40} -\w{0,5}S|\bchpasswd|--[\w-]{0,20}stdin|--with-token|\b(?:${SECRET_STORE})|\b(?:cryptsetup|kinit|passwd|smbpasswd)\b|\bsu -|[A-Z]_?(?:KEY|PASSWORD|SECRET|TOKEN)\b`;
const PIPE_TO_READER = new RegExp(String.raw`(?:\\*["'])?[ \t]{0,8}\|[^\r\n|;&]{0,120}?(?:${READER})`, "y");
const AFTER_READER = new RegExp(String.raw`(?<=(?:${READER})[^\r\n|;&]{0,120}<<<)[ \t]{0,8}`, "y");
/** The options and the format of `echo` and `printf`. */
const PRINT_OPTIONS = /(?:[ \t]{1,8}-[neE]{1,3})?(?:[ \t]{1,8}\\*["']?%s(?:\\{1,4}n)?\\*["']?)?[ \t]{1,8}/y;

export const COMMAND_SECRETS: readonly SecretRule[] = [
  ...PASSWORD_OPTIONS.map(optionRule(/^...|^\$/)),
  ...ACCOUNT_OPTIONS.map(optionRule(IS_ACCOUNT)),
  {
    words: [" -", "\n-"],
    find(text, _start, end) {
      const start = endOfMatch(USER_OPTION, text, end);
      return start === undefined ? [] : secretAt(text, start, IS_ACCOUNT);
    },
  },
  {
    words: ["echo", "printf"],
    find(text, _start, end) {
      const start = endOfMatch(PRINT_OPTIONS, text, end);
      const [secret] = start === undefined ? [] : secretAt(text, start, /^/);
      return secret && endOfMatch(PIPE_TO_READER, text, secret.end) !== undefined ? [secret] : [];
    },
  },
  {
    words: ["<<<"],
    find(text, _start, end) {
      const start = endOfMatch(AFTER_READER, text, end);
      return start === undefined ? [] : secretAt(text, start, /^/);
    },
  },
];

function secretAt(text: string, start: number, isValue: RegExp): readonly Span[] {
  const value = valueAt(text, start);
  return value && value.appearance > Appearance.harmless && isValue.test(value.text)
    ? [spanOf(text, value)]
    : [];
}
