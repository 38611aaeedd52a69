import {endOfMatch, type SecretRule, spanAt} from "./secret-rule.ts";

/** A token begins a word. A letter before it may still be the end of an escape, such as `\n` or `%3D`. */
const WORD_START = /(?<!(?<!\\|%[\dA-F]|\\u00[\da-f])[A-Za-z\d])/y;

/** Tokens with these beginnings, which match `whole` from there on. */
const tokens = (beginnings: string, whole: RegExp): SecretRule => ({
  words: beginnings.trim().split(/\s+/),
  find: (text, start) => spanAt(whole, text, endOfMatch(WORD_START, text, start)),
});

const BASE64_LINES = String.raw`[A-Za-z\d+/=]{40,}(?:(?:\s|\\[nr])+[A-Za-z\d+/=]{40,})*(?:(?:\s|\\[nr])+[A-Za-z\d+/=]+(?=[ \t]*(?:[\r\n\\"'\`]|$)))?`;

/** Tokens that tell by their own form what they are, wherever they stand. */
export const KNOWN_TOKENS: readonly SecretRule[] = [
  // Letters and digits alone follow.
  tokens(
    `ghp_ gho_ ghr_ ghs_ ghu_ npm_ rubygems_
     sk- hf_ gsk_ r8_
     doo_v1_ dop_v1_ dor_v1_ sbp_ nfp_ pul-
     sk_live_ sk_test_ rk_live_ rk_test_ shpat_ shpca_ shppa_ shpss_
     lin_api_ lin_oauth_ ntn_ secret_ key- phx_`,
    /[\w-]{1,10}[_-][A-Za-z\d]{20,}/y,
  ),
  // Other signs follow as well.
  tokens(
    `github_pat_ glpat- glptt- gldt- glrt- glcbt- glft- glsoat- pypi- dckr_pat_ dckr_oat_
     sk-ant- sk-proj- sk-svcacct- sk-admin- sk-or- sk-lf- xai- pplx- lsv2_pt_ lsv2_sk_
     ya29. gocspx- hvb. hvr. hvs. sb_secret_ pscale_oauth_ pscale_pw_ pscale_tkn_ fm1_ fm2_ hrku- ops_
     dp.ct. dp.pt. dp.sa. dp.st. age-secret-key-
     xoxa- xoxb- xoxe- xoxo- xoxp- xoxr- xoxs- xapp- sg. xkeysib- whsec_ sq0atp- sq0csp-
     figd_ sntrys_ sntryu_ glc_ glsa_ pmak- nrak-`,
    /[\w.+/=-]{24,}[\w+/=-]/y,
  ),
  tokens("akia asia", /A[KS]IA[A-Z\d]{16}[A-Za-z\d]*/y),
  tokens("aiza", /AIza[\w-]{35,}/y),
  tokens("atatt3", /ATATT3[\w=-]{40,}/y),
  // Signed or encrypted web tokens.
  tokens("eyj", /eyJ[\w-]{8,}\.[\w-]{8,}\.[\w-]*(?:\.[\w-]+)*/y),
  // A private key in base64. Certificates begin alike and are public.
  tokens("ls0tls1crudjtib", new RegExp(`LS0tLS1CRUdJTiB(?!DRVJU)${BASE64_LINES}`, "y")),
];
