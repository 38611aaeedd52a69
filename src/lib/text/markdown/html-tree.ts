import type {Element, ElementContent, Properties} from "hast";

/** HTML as the author wrote it, which is never interpreted. */
interface Raw {
  type: "raw";
  value: string;
}

declare module "hast" {
  interface ElementContentMap {
    raw: Raw;
  }
  interface RootContentMap {
    raw: Raw;
  }
}

export const textNode = (value: string): ElementContent => ({type: "text", value});

export const element = (
  tagName: string,
  properties: Properties = {},
  children: ElementContent[] = [],
): Element => ({type: "element", tagName, properties, children});
