import {HighlightStyle} from "@codemirror/language";
import {tags} from "@lezer/highlight";

/** A tag also styles its more specific variants. Anything unlisted stays ink. */
export const highlightStyle = HighlightStyle.define([
  {tag: [tags.keyword, tags.meta], color: "var(--syntax-keyword)"},
  {tag: [tags.string, tags.regexp], color: "var(--syntax-string)"},
  {tag: [tags.literal, tags.atom, tags.null, tags.unit], color: "var(--syntax-constant)"},
  {tag: [tags.propertyName, tags.function(tags.variableName), tags.labelName], color: "var(--syntax-name)"},
  {tag: [tags.typeName, tags.className], color: "var(--syntax-tag)"},
  {tag: tags.comment, color: "var(--syntax-comment)", fontStyle: "italic"},
  {tag: tags.invalid, textDecoration: "underline wavy var(--danger)"},
]);
