import {createHighlighterCore, type HighlighterCore, type LanguageInput} from "@shikijs/core";
import {createJavaScriptRegexEngine} from "@shikijs/engine-javascript";
import {CODE_HIGHLIGHT_MAX_CHARS, type CodeSegment} from "./code-segments.ts";

const THEME = "github-light";

/** Each segment becomes an element. Ordinary code of the greatest length has about 4000. */
const MAX_SEGMENTS = 6_000;

const GRAMMARS = new Map<string, LanguageInput>([
  ["javascript", () => import("@shikijs/langs/javascript")],
  ["typescript", () => import("@shikijs/langs/typescript")],
  ["jsx", () => import("@shikijs/langs/jsx")],
  ["tsx", () => import("@shikijs/langs/tsx")],
  ["json", () => import("@shikijs/langs/json")],
  ["shellscript", () => import("@shikijs/langs/shellscript")],
  ["python", () => import("@shikijs/langs/python")],
  ["css", () => import("@shikijs/langs/css")],
  ["html", () => import("@shikijs/langs/html")],
  ["yaml", () => import("@shikijs/langs/yaml")],
  ["sql", () => import("@shikijs/langs/sql")],
  ["diff", () => import("@shikijs/langs/diff")],
]);

const ALIASES = new Map(
  Object.entries({
    js: "javascript",
    mjs: "javascript",
    cjs: "javascript",
    ts: "typescript",
    mts: "typescript",
    cts: "typescript",
    jsonc: "json",
    sh: "shellscript",
    bash: "shellscript",
    zsh: "shellscript",
    shell: "shellscript",
    py: "python",
    htm: "html",
    yml: "yaml",
    patch: "diff",
  }),
);

let highlighter: Promise<HighlighterCore> | undefined;

/** Splits code into coloured segments that concatenate to the input. Undefined for code that stays plain. */
export async function tokenizeCode(code: string, language: string): Promise<CodeSegment[] | undefined> {
  const name = language.toLowerCase();
  const lang = ALIASES.get(name) ?? name;
  const grammar = GRAMMARS.get(lang);
  if (!grammar || code.length > CODE_HIGHLIGHT_MAX_CHARS) return undefined;

  // The content security policy rules out the default WebAssembly engine.
  highlighter ??= createHighlighterCore({
    themes: [import("@shikijs/themes/github-light")],
    langs: [],
    engine: createJavaScriptRegexEngine(),
  });
  const shiki = await highlighter;
  if (!shiki.getLoadedLanguages().includes(lang)) await shiki.loadLanguage(grammar);

  // No time limit: a line that exceeds it is coloured wrongly, which a busy or suspended machine can cause at any
  // time. The caller terminates the worker if the whole block takes too long.
  const options = {lang, theme: THEME, tokenizeTimeLimit: 0};
  const segments: CodeSegment[] = [];
  let cursor = 0;
  for (const {offset, content, color} of shiki.codeToTokensBase(code, options).flat()) {
    if (offset > cursor) segments.push({content: code.slice(cursor, offset)});
    segments.push({content, color});
    cursor = offset + content.length;
  }
  if (cursor < code.length) segments.push({content: code.slice(cursor)});
  return segments.length > MAX_SEGMENTS ? undefined : segments;
}
