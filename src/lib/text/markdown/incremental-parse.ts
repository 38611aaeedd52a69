import {type Checkpoint, type MarkdownBlocks, splitMarkdownBlocks, TEXT_START} from "./markdown-blocks.ts";

export interface ParsedMarkdown extends MarkdownBlocks {
  readonly source: string;
}

/** Matches every link or footnote definition, and some lines that only look like one. */
const POSSIBLE_DEFINITION = /^[ \t>*+\d.)-]*\[(?:\\[\s\S]|[^[\]\\])+\]:/m;

/** `startsWith` for long texts: V8 compares whole strings with memcmp, but prefixes character by character. */
export const extendsText = (text: string, prefix: string): boolean => text.slice(0, prefix.length) === prefix;

function resumePoint(source: string, previous: ParsedMarkdown | undefined): Checkpoint {
  if (!previous || !extendsText(source, previous.source)) return TEXT_START;
  const tail = source.slice(previous.checkpoint.offset);
  return tail.includes("]:") && POSSIBLE_DEFINITION.test(tail) ? TEXT_START : previous.checkpoint;
}

/**
 * Plans the parse of a growing text so that its cost does not depend on the text's length: only `tail` needs
 * parsing, and `join` puts the finished blocks of `previous` in front of the result.
 */
export function planParse(source: string, previous?: ParsedMarkdown) {
  const {offset, blockCount} = resumePoint(source, previous);
  return {
    tail: source.slice(offset),
    join: ({blocks, checkpoint}: MarkdownBlocks): ParsedMarkdown => ({
      source,
      blocks: (previous?.blocks.slice(0, blockCount) ?? []).concat(blocks),
      checkpoint: {offset: offset + checkpoint.offset, blockCount: blockCount + checkpoint.blockCount},
    }),
  };
}

/** Parses on the calling thread. */
export function parseMarkdown(source: string, previous?: ParsedMarkdown): ParsedMarkdown {
  const {tail, join} = planParse(source, previous);
  return join(splitMarkdownBlocks(tail));
}
