import type {Root as HastRoot, RootContent} from "hast";
import type {Nodes as MdastNode, Root as MdastRoot} from "mdast";
import remarkGfm from "remark-gfm";
import remarkParse from "remark-parse";
import remarkRehype from "remark-rehype";
import {unified} from "unified";
import {createParseBudget} from "./parse-budget.ts";

/** Deeper trees overflow the stack of the parser, React or the layout engine. */
const MAX_DEPTH = 128;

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

const budget = createParseBudget();
const processor = unified()
  .data("micromarkExtensions", [budget.extension])
  .use(remarkParse)
  .use(remarkGfm)
  .use(remarkRehype, {allowDangerousHtml: true, footnoteLabelProperties: {className: ["visually-hidden"]}});

/** Positions would make signatures depend on where a block is, and double what the worker has to copy. */
function dropPositions(node: RootContent, depth = 0): void {
  if (depth > MAX_DEPTH) throw new RangeError("The markdown is nested too deeply.");
  delete node.position;
  if (node.type === "element") for (const child of node.children) dropPositions(child, depth + 1);
}

function toBlock(node: RootContent): MarkdownBlock {
  dropPositions(node);
  return {tree: {type: "root", children: [node]}, signature: JSON.stringify(node)};
}

const hasDefinition = (node: MdastNode): boolean =>
  node.type === "definition" ||
  node.type === "footnoteDefinition" ||
  ("children" in node && node.children.some(hasDefinition));

/**
 * Finds the last block from which parsing can restart. The final block never qualifies, because its first line may
 * still turn into a continuation of the block before it.
 */
function findCheckpoint(text: string, tree: MdastRoot): Checkpoint {
  // Link and footnote definitions apply to the whole text.
  if (hasDefinition(tree)) return TEXT_START;
  for (let index = tree.children.length - 2; index > 0; index--) {
    const before = tree.children[index - 1];
    const start = tree.children[index]?.position?.start;
    if (!before?.position || start?.offset === undefined || start.column !== 1) continue;
    const followsBlankLine = start.line > before.position.end.line + 1;
    // Indented code stays open across blank lines, which changes how the next line is read.
    const followsIndentedCode =
      before.type === "code" && /\s/.test(text[before.position.start.offset ?? 0] ?? "");
    if (followsBlankLine && !followsIndentedCode) return {offset: start.offset, blockCount: index};
  }
  return TEXT_START;
}

/** Parses GitHub Flavored Markdown into top-level blocks. Raw HTML is kept as `raw` nodes. Never throws. */
export function splitMarkdownBlocks(text: string): MarkdownBlocks {
  try {
    budget.start(text);
    const tree = processor.parse(text);
    // The text nodes at the top level are only line breaks between blocks.
    const nodes = processor.runSync(tree).children.filter(node => node.type !== "text");
    // The parser drops a byte order mark, which shifts its offsets.
    return {
      blocks: nodes.map(toBlock),
      checkpoint: text.includes("\uFEFF") ? TEXT_START : findCheckpoint(text, tree),
    };
  } catch {
    // Nested too deeply or too expensive: show it as plain text.
    const children = [{type: "text", value: text} as const];
    return {
      blocks: [toBlock({type: "element", tagName: "p", properties: {}, children})],
      checkpoint: TEXT_START,
    };
  }
}
