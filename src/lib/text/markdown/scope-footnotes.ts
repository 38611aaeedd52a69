import type {Element} from "hast";

/**
 * Prefixes footnote ids and the references to them, which would otherwise repeat in every text on the page.
 * Markdown produces no other ids.
 */
export function scopeFootnotes(node: Element, prefix: string): Element {
  const properties = {...node.properties};
  const {id, href, ariaDescribedBy} = properties;
  if (id) properties.id = `${prefix}${id}`;
  if (ariaDescribedBy) properties.ariaDescribedBy = [`${prefix}${ariaDescribedBy}`];
  if ("dataFootnoteRef" in properties || "dataFootnoteBackref" in properties)
    properties.href = `#${prefix}${String(href).slice(1)}`;
  const children = node.children.map(child =>
    child.type === "element" ? scopeFootnotes(child, prefix) : child,
  );
  return {...node, properties, children};
}
