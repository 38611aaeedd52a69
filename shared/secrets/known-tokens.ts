import {hideSpans, REDACTED, replaceAny, type Span} from "./spans.ts";

/** Tokens that tell by their first characters what they are, and go on with letters and digits alone. */
const PLAIN_PREFIXES = [
  // Source hosting and package registries.
  "gh[opsru]_|npm_|rubygems_",
  // Model providers.
  "sk-|hf_|gsk_|r8_",
  // Clouds and hosting.
  "do[opr]_v1_|sbp_|nfp_|pul-",
  // Payments, shops, plans, messages, figures.
  "[rs]k_(?:live|test)_|shp(?:at|ca|pa|ss)_|lin_(?:api|oauth)_|ntn_|secret_|key-|phx_",
].join("|");

/** The same for tokens with other signs in them. */
const MIXED_PREFIXES = [
  "github_pat_|gl(?:pat|ptt|dt|rt|cbt|ft|soat|agent|imt)-|pypi-|dckr_(?:pat|oat)_",
  "sk-(?:ant|proj|svcacct|admin|or|lf)-|xai-|pplx-|lsv2_(?:pt|sk)_",
  String.raw`ya29\.|GOCSPX-|hv[sbr]\.|sb_secret_|pscale_(?:tkn|pw|oauth)_|fm[12]_|HRKU-`,
  String.raw`dp\.(?:pt|st|ct|sa|scim|audit)\.|ops_|AGE-SECRET-KEY-`,
  String.raw`xox[abeoprs]-|xapp-|SG\.|xkeysib-|whsec_|sq0(?:atp|csp)-`,
  "figd_|sntry[su]_|gl(?:c|sa)_|PMAK-|NRAK-",
].join("|");

/** A prefix begins a word. A letter before it may still be the end of an escape, such as `\n` or `%3D`. */
const WORD_START = String.raw`(?<!(?<!\\|%[\dA-F]|\\u00[\da-f])[A-Za-z\d])`;

/** Looks for the one character in which every prefix ends: much faster than to try all of them at every place. */
const PREFIXED_TOKEN = new RegExp(
  [
    String.raw`[_.-](?=[\w.+/=-]{20})`,
    String.raw`(?:(?<=${WORD_START}(?<plain>${PLAIN_PREFIXES}))[A-Za-z\d]{20,}`,
    String.raw`|(?<=${WORD_START}(?<mixed>${MIXED_PREFIXES}))[\w.+/=-]{19,}[\w+/=-])`,
  ].join(""),
  "g",
);

const BASE64_LINES = String.raw`[A-Za-z\d+/=]{40,}(?:(?:\s|\\[nr])+[A-Za-z\d+/=]{40,})*(?:(?:\s|\\[nr])+[A-Za-z\d+/=]+(?=[ \t]*(?:[\r\n\\"'\`]|$)))?`;

const OTHER_TOKENS = new RegExp(
  [
    // Keys of clouds and trackers, and the parts of addresses that let anybody post into a chat.
    String.raw`A(?:[KS]IA[A-Z\d]{16}[A-Za-z\d]*|Iza[\w-]{35,}|TATT3[\w=-]{40,})`,
    String.raw`/T[A-Z\d]{8,}/B[A-Z\d]{8,}/[\w-]{20,}|/\d{17,20}/[\w-]{50,}|:AA[\w-]{33,}`,
    // Signatures that open an address to everybody who has it.
    String.raw`[?&](?:X-Amz-)?[Ss]ig(?:nature)?=[\w%]{30,}`,
    // A private key in base64. Certificates begin alike and are public.
    `LS0tLS1CRUdJTiB(?!DRVJU)${BASE64_LINES}`,
    // Signed or encrypted web tokens. One that begins within a run of its own characters was tried with that run.
    String.raw`eyJ(?<!(?<!\\|%[\dA-F])[\w-]eyJ)[\w-]{8,}\.[\w-]{8,}\.[\w-]*(?:\.[\w-]+)*`,
  ].join("|"),
  "g",
);

/** Hides tokens that show by their own form what they are, wherever they stand. */
export const hideKnownTokens = (text: string): string =>
  replaceAny(hideSpans(text, prefixedTokenSpans(text)), OTHER_TOKENS, REDACTED);

function* prefixedTokenSpans(text: string): Generator<Span> {
  PREFIXED_TOKEN.lastIndex = 0;
  for (let found = PREFIXED_TOKEN.exec(text); found; found = PREFIXED_TOKEN.exec(text)) {
    const prefix = found.groups?.plain ?? found.groups?.mixed ?? "";
    yield {start: found.index + 1 - prefix.length, end: PREFIXED_TOKEN.lastIndex};
  }
}
