import type {ElementContent} from "hast";
import type {Token} from "markdown-it";
import {createFootnotes} from "./footnotes.ts";
import {element, textNode} from "./html-tree.ts";
import {MAX_DEPTH} from "./markdown-parser.ts";

const plainText = (tokens: readonly Token[] | null): string =>
  tokens?.map(({content, children}) => (children ? plainText(children) : content)).join("") ?? "";

/** Converts the parser's flat list of tokens to a tree for each top-level block. Throws when one is too deep. */
export function buildMarkdownTrees(tokens: readonly Token[]): ElementContent[] {
  const root = element("div");
  /** The elements from the root to the one that is being filled. */
  const path = [root];
  const footnotes = createFootnotes();

  function toNodes({type, tag, attrs, content, info, children}: Token): ElementContent[] {
    const properties = Object.fromEntries(attrs ?? []);
    switch (type) {
      case "text":
        return content ? [textNode(content)] : [];
      case "softbreak":
        return [textNode("\n")];
      case "hardbreak":
        return [element("br"), textNode("\n")];
      case "code_inline":
        return [element("code", {}, [textNode(content)])];
      case "code_block":
      case "fence": {
        const [language] = info.trim().split(/\s/, 1);
        const className = language ? [`language-${language}`] : undefined;
        return [element("pre", {}, [element("code", {className}, [textNode(content)])])];
      }
      case "html_inline":
      case "html_block":
        return [{type: "raw", value: content.replace(/\n$/, "")}];
      case "image":
        return [element("img", {...properties, alt: plainText(children)})];
      case "footnote_open":
        return [footnotes.define(info)];
      case "footnote_reference":
        return [footnotes.refer(info)];
      default:
        return [element(tag, properties)];
    }
  }

  function append(token: Token): void {
    if (token.nesting === -1) {
      path.pop();
      return;
    }
    const siblings = path.at(-1)?.children ?? [];
    for (const node of toNodes(token)) {
      const last = siblings.at(-1);
      if (node.type === "text" && last?.type === "text") last.value += node.value;
      else if (token.type !== "footnote_open") siblings.push(node);
      if (token.nesting === 1 && node.type === "element") path.push(node);
    }
    if (path.length > MAX_DEPTH) throw new RangeError("The markdown is nested too deeply.");
  }

  // The paragraphs of a tight list are hidden.
  for (const token of tokens)
    if (!token.hidden)
      for (const part of token.type === "inline" ? (token.children ?? []) : [token]) append(part);
  return [...root.children, ...footnotes.section()];
}
