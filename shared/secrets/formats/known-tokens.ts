import {atLeast, endOfMatch, type SecretRule, spanAt} from "../secret-rule.ts";
import type {Span} from "../spans.ts";

/** A token starts at a word boundary, or right after an escape such as `\n`, `%3D` or `\u001b[32m`. */
const WORD_START = /(?<!(?<!\\|%[\dA-F]|\\u00[\da-f]|\[[\d;]{0,20})[A-Za-z\d])/y;

interface TokenFormat {
  readonly prefixes: readonly string[];
  /** Matches the token from its first character. */
  readonly pattern: RegExp;
  /** Matches one further segment or line of the token. */
  readonly tail: RegExp | undefined;
}

const format = (prefixes: string, source: string, tail?: RegExp): TokenFormat => ({
  prefixes: prefixes.trim().split(/\s+/),
  pattern: new RegExp(source, "y"),
  tail,
});

const BASE64URL = String.raw`[\w-]`;
const JWT = String.raw`${atLeast(8, BASE64URL)}\.${atLeast(8, BASE64URL)}\.${BASE64URL}*`;
const JWT_SEGMENT = /\.[\w-]+/y;

const BASE64_LINE = atLeast(40, String.raw`[A-Za-z\d+/=]`);
const LINE_BREAK = String.raw`(?:\s|\\[nr]){1,200}`;
/** A full line, or a shorter last line directly after a full one. */
const NEXT_BASE64_LINE = new RegExp(
  String.raw`(?<=[A-Za-z\d+/=]{40})${LINE_BREAK}(?:${BASE64_LINE}|[A-Za-z\d+/=]+(?=[ \t]*(?:[\r\n\\"'\`]|$)))`,
  "y",
);

/** A change makes copied conversations start over: see `secret-search.ts`. */
const FORMATS: readonly TokenFormat[] = [
  // These prefixes also start ordinary identifiers, so a long alphanumeric run is required.
  format(
    `ghp_ gho_ ghr_ ghs_ ghu_ npm_ rubygems_
     sk- hf_ gsk_ r8_
     doo_v1_ dop_v1_ dor_v1_ sbp_ nfp_ pul- vca_ vci_ vck_ vcp_ vcr_
     sk_live_ sk_test_ rk_live_ rk_test_ shpat_ shpca_ shppa_ shpss_
     lin_api_ lin_oauth_ ntn_ secret_ key- phx_`,
    String.raw`[\w-]{1,10}[_-][A-Za-z\d]{20}[\w-]*`,
  ),
  // Distinctive prefixes, whose tokens may contain punctuation anywhere.
  format(
    `github_pat_ glpat- glptt- gldt- glrt- glcbt- glft- glsoat- pypi- dckr_pat_ dckr_oat_
     sk-ant- sk-proj- sk-svcacct- sk-admin- sk-or- sk-lf- xai- pplx- lsv2_pt_ lsv2_sk_
     ya29. gocspx- hvb. hvr. hvs. sb_secret_ pscale_oauth_ pscale_pw_ pscale_tkn_ fm1_ fm2_ hrku- ops_
     dp.ct. dp.pt. dp.sa. dp.st. age-secret-key- tskey- vercel_blob_rw_
     xoxa- xoxb- xoxe- xoxo- xoxp- xoxr- xoxs- xapp- sg. xkeysib- whsec_ sq0atp- sq0csp-
     figd_ sntrys_ sntryu_ glc_ glsa_ pmak- nrak-`,
    String.raw`${atLeast(24, String.raw`[\w.+/=-]`)}[\w+/=-]`,
  ),
  format("sgp_ sgph_ sgd_ slk_", String.raw`[a-z]{3,4}_(?:[A-Za-z\d]{1,16}_)?[A-Za-z\d]{32}\w*`),
  format("akia asia", String.raw`A[KS]IA[A-Z\d]{16}[A-Za-z\d]*`),
  format("aiza", `AIza${atLeast(35, BASE64URL)}`),
  format("atatt3", `ATATT3${atLeast(40, String.raw`[\w=-]`)}`),
  // JWS and JWE. If an earlier `eyJ` in the same run did not match, neither can this one: skipping it keeps this linear.
  format("eyj", String.raw`eyJ(?<!(?<![A-Za-z\d])eyJ[\w-]*?eyJ)${JWT}`, JWT_SEGMENT),
  // GitHub tokens that wrap a JWT, optionally after an app id.
  format("ghp_ gho_ ghr_ ghs_ ghu_", String.raw`gh._(?<!gh._[\w-]*?gh._)${JWT}`, JWT_SEGMENT),
  // A base64-encoded PEM block, unless it is a certificate.
  format("ls0tls1crudjtib", `LS0tLS1CRUdJTiB(?!DRVJU)${BASE64_LINE}`, NEXT_BASE64_LINE),
];

/**
 * Tokens that are recognisable by their prefix in any context. The scan reports `sk-` before it has read `sk-proj-`,
 * so each rule also tries the formats of longer prefixes, and the longest match wins.
 */
export const KNOWN_TOKENS: readonly SecretRule[] = [
  ...new Set(FORMATS.flatMap(({prefixes}) => prefixes)),
].map(word => {
  const candidates = FORMATS.flatMap(({prefixes, pattern, tail}) =>
    prefixes.filter(prefix => prefix.startsWith(word)).map(prefix => ({prefix, pattern, tail})),
  );
  return {
    words: [word],
    find(text, start) {
      if (endOfMatch(WORD_START, text, start) === undefined) return [];
      return candidates
        .filter(({prefix}) => text.slice(start, start + prefix.length).toLowerCase() === prefix)
        .flatMap(({pattern, tail}) => spanAt(pattern, text, start, tail))
        .sort((a, b) => b.end - a.end)
        .slice(0, 1);
    },
  };
});

/** An AWS secret key has no prefix, but is usually printed close behind the id of its key. */
const AWS_SECRET_BEHIND =
  /(?:[^\w/+[]|\\{1,4}[nrt])(?:[^[]{0,80}?(?:[^\w/+[]|\\{1,4}[nrt]))?(?=[\w/+]{40}(?![\w/+=]))(?![a-f\d]{40})/y;
const AWS_SECRET = /[A-Za-z\d/+]{40}/y;

/** The segments of a Discord token: a base64-encoded number, a time and a signature. */
const DISCORD_TOKEN = /(?:[MNO][DTjz][AEIMQUYcgk][w-z0-5]){5}[\w-]{1,8}\.[\w-]{6}\.[\w-]{27}[\w-]*/g;

/** Tokens that have no prefix for a search by keywords. */
export function* tokensWithoutPrefix(text: string): Generator<Span> {
  for (const {0: token, index: start} of text.matchAll(DISCORD_TOKEN))
    yield {start, end: start + token.length};
}

export const TOKENS_BY_POSITION: readonly SecretRule[] = [
  {
    words: ["akia", "asia"],
    find(text, start) {
      const [id] = spanAt(/A[KS]IA[A-Z\d]{16}/y, text, start);
      const [secret] = id ? spanAt(AWS_SECRET, text, endOfMatch(AWS_SECRET_BEHIND, text, id.end)) : [];
      return id && secret ? [id, secret] : [];
    },
  },
  // Telegram: the id of the bot comes first.
  {
    words: [":aa"],
    find(text, colon) {
      const id = /(?<=(?:(?<!\w)|\\[nrt])(?<id>\d{8,10}))/y;
      id.lastIndex = colon;
      const start = colon - (id.exec(text)?.groups?.id?.length ?? 0);
      return start < colon ? spanAt(/\d+:AA[\w-]{33}/y, text, start) : [];
    },
  },
];
