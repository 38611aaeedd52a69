import type {Element, ElementContent} from "hast";
import {splitLongWords} from "../split-long-words.ts";
import {element, textNode} from "./html-tree.ts";

/** Lets lines break inside the very long words of an element. */
export function breakLongWords(node: Element): Element {
  const children = node.children.flatMap((child): ElementContent[] => {
    if (child.type === "element") return [breakLongWords(child)];
    if (child.type !== "text") return [child];
    return splitLongWords(child.value).flatMap((part, index) =>
      index === 0 ? [textNode(part)] : [element("wbr"), textNode(part)],
    );
  });
  return {...node, children};
}
