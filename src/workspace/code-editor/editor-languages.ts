import {css} from "@codemirror/lang-css";
import {html} from "@codemirror/lang-html";
import {javascript} from "@codemirror/lang-javascript";
import type {LanguageSupport} from "@codemirror/language";

/** The syntax for a file name, or none for plain text. Extensions are case-sensitive. */
export function languageFor(path: string): LanguageSupport | undefined {
  if (/\.[mc]?[jt]sx?$/.test(path))
    return javascript({typescript: /\.tsx?$/.test(path), jsx: /\.[jt]sx$/.test(path)});
  if (/\.html?$/.test(path)) return html();
  return path.endsWith(".css") ? css() : undefined;
}
