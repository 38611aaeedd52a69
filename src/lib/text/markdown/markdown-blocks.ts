import type {Root as HastRoot, RootContent} from "hast";
import {element, textNode} from "./html-tree.ts";
import {createMarkdownParser, type ParsedTokens} from "./markdown-parser.ts";
import {buildMarkdownTrees} from "./markdown-tree.ts";

/** One top-level block of a text. */
export interface MarkdownBlock {
  /** A root with exactly one child. */
  readonly tree: HastRoot;
  /** Blocks with equal signatures render identically. */
  readonly signature: string;
}

/** A point in a text that appending cannot affect: the first `blockCount` blocks are final. */
export interface Checkpoint {
  readonly offset: number;
  readonly blockCount: number;
}

export interface MarkdownBlocks {
  readonly blocks: readonly MarkdownBlock[];
  readonly checkpoint: Checkpoint;
}

export const TEXT_START: Checkpoint = {offset: 0, blockCount: 0};

/** What rendering a text may cost, in elements: a fixed number, and one for this many characters. */
const BASE_COST = 1_500;
const CHARACTERS_PER_ELEMENT = 13;
const CODE_BLOCK_COST = 10;
const TABLE_CELL_COST = 0.6;
const LINE_OR_TAB_COST = 0.3;

const PLAIN_LINES_PER_BLOCK = 64;

const parse = createMarkdownParser();

const toBlock = (node: RootContent): MarkdownBlock => ({
  tree: {type: "root", children: [node]},
  signature: JSON.stringify(node),
});

/**
 * Finds the last block from which parsing can restart. The final block never qualifies, because its first line may
 * still turn into a continuation of the block before it.
 */
function findCheckpoint(text: string, {tokens, hasDefinitions}: ParsedTokens): Checkpoint {
  // The parser would skip a byte order mark at the start of the rest.
  if (hasDefinitions || text.includes("\uFEFF")) return TEXT_START;
  const lines = [
    0,
    ...Array.from(text.matchAll(/\r\n?|\n/g), ({0: lineBreak, index}) => index + lineBreak.length),
  ];
  const blocks = tokens.filter(({level, nesting}) => level === 0 && nesting !== -1);
  for (let index = blocks.length - 2; index > 0; index--) {
    const line = blocks[index]?.map?.[0] ?? 0;
    const offset = lines[line] ?? 0;
    const followsBlankLine = /^[ \t\r\n]*$/.test(text.slice(lines[line - 1], offset));
    // Indented code stays open across blank lines, which changes how the next line is read.
    const followsIndentedCode = blocks[index - 1]?.type === "code_block";
    if (followsBlankLine && !followsIndentedCode && !/[ \t]/.test(text.charAt(offset)))
      return {offset, blockCount: index};
  }
  return TEXT_START;
}

/** React and the browser take far longer to render a tree than the parser takes to create it. */
function renderCost(node: RootContent): number {
  if (node.type === "text")
    return LINE_OR_TAB_COST * (node.value.split("\n").length + node.value.split("\t").length - 2);
  if (node.type !== "element") return 1;
  const own = {pre: CODE_BLOCK_COST, td: TABLE_CELL_COST}[node.tagName] ?? 1;
  return node.children.reduce((sum, child) => sum + renderCost(child), own);
}

/** Splits a text without interpreting it, so that the browser can skip the layout of what is not visible. */
function toPlainBlocks(text: string): MarkdownBlock[] {
  const lines = text.split("\n");
  return Array.from({length: Math.ceil(lines.length / PLAIN_LINES_PER_BLOCK)}, (_, index) => {
    const part = lines.slice(index * PLAIN_LINES_PER_BLOCK, (index + 1) * PLAIN_LINES_PER_BLOCK);
    const properties = {className: ["plain-text"], style: `contain-intrinsic-height: auto ${part.length}lh`};
    return toBlock(element("p", properties, [textNode(part.join("\n"))]));
  });
}

/**
 * Parses GitHub Flavored Markdown into top-level blocks. Raw HTML is kept as `raw` nodes. Never throws: a text that is
 * nested too deeply, or that would take too long to parse or render, becomes plain text.
 */
export function splitMarkdownBlocks(text: string): MarkdownBlocks {
  try {
    const parsed = parse(text);
    const trees = buildMarkdownTrees(parsed.tokens);
    const cost = trees.reduce((sum, tree) => sum + renderCost(tree), 0);
    if (cost <= BASE_COST + text.length / CHARACTERS_PER_ELEMENT)
      return {blocks: trees.map(toBlock), checkpoint: findCheckpoint(text, parsed)};
  } catch {
    // Too deep or too expensive.
  }
  return {blocks: toPlainBlocks(text), checkpoint: TEXT_START};
}
