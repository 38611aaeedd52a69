import {toJsxRuntime} from "hast-util-to-jsx-runtime";
import {type ComponentProps, memo, type ReactNode} from "react";
import {Fragment, jsx, jsxs} from "react/jsx-runtime";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import remarkRehype from "remark-rehype";
import {unified} from "unified";
import "./message-text.css";

/** Longer texts stay as typed: some, made for it, would hold the window up for seconds. */
const DRAWN_MAX_CHARS = 20_000;

const markdown = unified().use(remarkParse).use(remarkGfm).use(remarkRehype);

/** Only what a browser shows or a mail program writes; the open project stays where it is. */
function Link({href = "", children}: ComponentProps<"a">) {
  if (!/^(?:https?|mailto):/i.test(href)) return children;
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}

/** Naming a picture must not be enough to have every reader's computer ask for it. */
const Picture = ({alt}: ComponentProps<"img">) => alt;

const components = {a: Link, img: Picture};

function draw(text: string): ReactNode {
  const asTyped = <p>{text}</p>;
  if (text.length > DRAWN_MAX_CHARS) return asTyped;
  try {
    const tree = markdown.runSync(markdown.parse(text));
    return toJsxRuntime(tree, {Fragment, jsx, jsxs, components});
  } catch {
    // Nested deeper than the drawing can follow.
    return asTyped;
  }
}

/** What somebody wrote, with the emphasis, lists and code that they meant. Raw HTML is left out. */
export const MessageText = memo(function MessageText({text}: {readonly text: string}) {
  return <div className="message-text">{draw(text)}</div>;
});
