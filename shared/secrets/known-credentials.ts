import {REDACTED, replaceAny} from "./spans.ts";

/**
 * Tokens that tell by their first characters what they are, each as its prefix and the rest. A rest takes all
 * characters that may follow, so that nothing of a longer token stays behind.
 */
const PREFIXED_TOKENS = [
  // Source hosting and package registries.
  ["gh[opsru]_", "[A-Za-z0-9]{30,}"],
  ["github_pat_", "[A-Za-z0-9_]{22,}"],
  ["gl(?:pat|ptt|dt|rt|cbt|ft|soat)-", "[A-Za-z0-9_-]{20,}"],
  ["npm_", "[A-Za-z0-9]{30,}"],
  ["pypi-", "[A-Za-z0-9_-]{50,}"],
  ["rubygems_", "[A-Za-z0-9]{40,}"],
  ["dckr_(?:pat|oat)_", "[A-Za-z0-9_-]{20,}"],
  // Model providers. Words such as "task-" end in the same letters; an escaped line break does too.
  ["(?<!(?<!\\\\)[A-Za-z0-9])sk-", "(?:[A-Za-z0-9]{32,}|(?:ant|proj|svcacct|admin|or)-[A-Za-z0-9_-]{32,})"],
  ["hf_", "[A-Za-z0-9]{30,}"],
  ["gsk_", "[A-Za-z0-9]{40,}"],
  ["xai-", "[A-Za-z0-9]{60,}"],
  ["r8_", "[A-Za-z0-9]{36,}"],
  // Clouds and hosting.
  ["ya29\\.", "[A-Za-z0-9_-]{20,}"],
  ["GOCSPX-", "[A-Za-z0-9_-]{20,}"],
  ["do[opr]_v1_", "[A-Za-z0-9]{60,}"],
  ["hvs\\.", "[A-Za-z0-9_-]{24,}"],
  ["sbp_", "[A-Za-z0-9]{40,}"],
  ["glsa_", "[A-Za-z0-9_]{32,}"],
  // Messages, payments, shops, encrypted files.
  ["xox[abeoprs]-", "[A-Za-z0-9-]{10,}"],
  ["xapp-", "[A-Za-z0-9-]{20,}"],
  ["SG\\.", "[A-Za-z0-9_-]{16,}\\.[A-Za-z0-9_-]{16,}"],
  ["[rs]k_(?:live|test)_", "[A-Za-z0-9]{16,}"],
  ["whsec_", "[A-Za-z0-9+/=]{24,}"],
  ["shp(?:at|ca|pa|ss)_", "[A-Za-z0-9]{32,}"],
  ["AGE-SECRET-KEY-", "[A-Za-z0-9]{50,}"],
] as const;

/**
 * Finds prefixes by the one character in which all of them end. That is several times faster than looking for a
 * token at every place of a text, and nearly no text holds one.
 */
const PREFIX = new RegExp(`[_.-](?<=${PREFIXED_TOKENS.map(([prefix]) => prefix).join("|")})`);
const PREFIXED_TOKEN = new RegExp(PREFIXED_TOKENS.map(([prefix, rest]) => prefix + rest).join("|"), "g");

const OTHER_TOKENS = new RegExp(
  [
    // Keys of clouds, and addresses that post into a chat.
    "A(?:KIA|SIA)[A-Z0-9]{16}[A-Za-z0-9]*",
    "AIza[A-Za-z0-9_-]{35,}",
    "hooks\\.slack\\.com/services/[A-Za-z0-9/]{20,}",
    // A private key in the base64 of a cluster's settings. Certificates begin alike and are public.
    "LS0tLS1CRUdJTiB(?!DRVJU)[A-Za-z0-9+/=]{40,}",
    // Signed web tokens. One that begins within a run of its own characters was tried with that run.
    "eyJ(?<!(?<!\\\\)[A-Za-z0-9_-]eyJ)[A-Za-z0-9_-]{8,}\\.eyJ[A-Za-z0-9_-]{8,}\\.[A-Za-z0-9_-]*",
  ].join("|"),
  "g",
);

const BEARER = /(bearer[ \t]+)[\w.~+/=-]{16,}/gi;
const ADDRESS_PASSWORD = /(:\/\/[^\s/?#:@"'`<>\\]*:)[^\s/?#@"'`<>\\[{]+(?=@)/g;

/** Hides what shows by its own form that it is a secret: tokens of known providers, and passwords in addresses. */
export function hideKnownCredentials(text: string): string {
  let hidden = PREFIX.test(text) ? text.replace(PREFIXED_TOKEN, REDACTED) : text;
  hidden = replaceAny(hidden, OTHER_TOKENS, REDACTED);
  hidden = replaceAny(hidden, BEARER, `$1${REDACTED}`);
  return replaceAny(hidden, ADDRESS_PASSWORD, `$1${REDACTED}`);
}
