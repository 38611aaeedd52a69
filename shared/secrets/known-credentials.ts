import {REDACTED} from "./spans.ts";

/**
 * Tokens that tell by their first characters what they are. Each takes all characters that may follow, so that
 * nothing of a longer one stays behind.
 */
const KNOWN_TOKENS = new RegExp(
  [
    // Source hosting and package registries.
    "gh[opsru]_[A-Za-z0-9]{30,}",
    "github_pat_[A-Za-z0-9_]{22,}",
    "gl(?:pat|ptt|dt|rt|cbt|ft|soat)-[A-Za-z0-9_-]{20,}",
    "npm_[A-Za-z0-9]{30,}",
    "pypi-[A-Za-z0-9_-]{50,}",
    "rubygems_[A-Za-z0-9]{40,}",
    "dckr_(?:pat|oat)_[A-Za-z0-9_-]{20,}",
    // Model providers. Words such as "task-" end in the same letters.
    "sk-(?<!(?<!\\\\)[A-Za-z0-9]sk-)(?:[A-Za-z0-9]{32,}|(?:ant|proj|svcacct|admin|or)-[A-Za-z0-9_-]{32,})",
    "hf_[A-Za-z0-9]{30,}",
    "gsk_[A-Za-z0-9]{40,}",
    "xai-[A-Za-z0-9]{60,}",
    "r8_[A-Za-z0-9]{36,}",
    // Clouds and hosting.
    "A(?:KIA|SIA)[A-Z0-9]{16}[A-Za-z0-9]*",
    "AIza[A-Za-z0-9_-]{35,}",
    "ya29\\.[A-Za-z0-9_-]{20,}",
    "GOCSPX-[A-Za-z0-9_-]{20,}",
    "do[opr]_v1_[A-Za-z0-9]{60,}",
    "hvs\\.[A-Za-z0-9_-]{24,}",
    "sbp_[A-Za-z0-9]{40,}",
    "glsa_[A-Za-z0-9_]{32,}",
    // Messages, payments, shops.
    "xox[abeoprs]-[A-Za-z0-9-]{10,}",
    "xapp-[A-Za-z0-9-]{20,}",
    "hooks\\.slack\\.com/services/[A-Za-z0-9/]{20,}",
    "SG\\.[A-Za-z0-9_-]{16,}\\.[A-Za-z0-9_-]{16,}",
    "[rs]k_(?:live|test)_[A-Za-z0-9]{16,}",
    "whsec_[A-Za-z0-9+/=]{24,}",
    "shp(?:at|ca|pa|ss)_[A-Za-z0-9]{32,}",
    "AGE-SECRET-KEY-1[A-Za-z0-9]{50,}",
    // Signed web tokens. One that begins within a run of its own characters was tried with that run.
    "eyJ(?<!(?<!\\\\)[A-Za-z0-9_-]eyJ)[A-Za-z0-9_-]{8,}\\.eyJ[A-Za-z0-9_-]{8,}\\.[A-Za-z0-9_-]*",
  ].join("|"),
  "g",
);

const BEARER = /(bearer[ \t]+)[\w.~+/=-]{16,}/gi;
const ADDRESS_PASSWORD = /(:\/\/[^\s/?#:@"'`<>\\]*:)[^\s/?#@"'`<>\\[{]+(?=@)/g;

/** Hides what shows by its own form that it is a secret: tokens of known providers, and passwords in addresses. */
export function hideKnownCredentials(text: string): string {
  return text
    .replace(KNOWN_TOKENS, REDACTED)
    .replace(BEARER, `$1${REDACTED}`)
    .replace(ADDRESS_PASSWORD, `$1${REDACTED}`);
}
