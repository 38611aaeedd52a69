import {ChangeSet, type ChangeSpec, Text} from "@codemirror/state";
import type {TextChange} from "#shared/text/text-diff.ts";
import {lineEndingsIn, normalizeLineEndings, prevailingLineEnding} from "#src/lib/text/line-endings.ts";

/** An editor document, in which every line break is one LF, and what it takes to find its place in the shared text. */
export interface MappedText {
  readonly doc: Text;
  /** Line n holds the ending of the document's line n. A tree finds a line's offset in logarithmic time. */
  readonly endings: Text;
}

const endingsOf = (shared: string): Text => Text.of([...lineEndingsIn(shared), ""]);
const linesOf = (shared: string): Text => Text.of(normalizeLineEndings(shared).split("\n"));

export const mapText = (shared: string): MappedText => ({doc: linesOf(shared), endings: endingsOf(shared)});

/** A position in both texts, with the characters beside it that belong to line endings of the shared text. */
interface Place {
  readonly pos: number;
  readonly offset: number;
  readonly before: string;
  readonly after: string;
}

/** Each earlier line adds its ending and one separator to `endings`, and has one line break in the document. */
const lineStart = ({doc, endings}: MappedText, line: number): number =>
  doc.line(line).from + endings.line(line).from - 2 * (line - 1);

/** `column` can be inside the line's CRLF, which becomes the end of the line in the document. */
function placeInLine(text: MappedText, lineNumber: number, column: number): Place {
  const line = text.doc.line(lineNumber);
  const ending = text.endings.line(lineNumber).text;
  const previousEnding = lineNumber > 1 && column === 0 ? text.endings.line(lineNumber - 1).text : "";
  return {
    pos: Math.min(line.from + column, line.to),
    offset: lineStart(text, lineNumber) + column,
    before: previousEnding.at(-1) ?? ending[column - line.length - 1] ?? "",
    after: ending[column - line.length] ?? "",
  };
}

export function placeInEditor(text: MappedText, pos: number): Place {
  const line = text.doc.lineAt(pos);
  return placeInLine(text, line.number, pos - line.from);
}

export function placeInSharedText(text: MappedText, offset: number): Place {
  const {doc, endings} = text;
  const longerEndings = endings.length - 2 * (doc.lines - 1);
  let first = doc.lineAt(Math.max(0, offset - longerEndings)).number;
  let last = doc.lineAt(Math.min(offset, doc.length)).number;
  while (first < last) {
    const middle = Math.ceil((first + last) / 2);
    if (lineStart(text, middle) <= offset) first = middle;
    else last = middle - 1;
  }
  return placeInLine(text, first, offset - lineStart(text, first));
}

/** Applies changes of the shared text, and returns the same changes for the editor document. */
export function applySharedChanges(text: MappedText, changes: readonly TextChange[]) {
  const {doc, endings} = text;
  const [docChanges, endingChanges]: [ChangeSpec[], ChangeSpec[]] = [[], []];
  for (const change of changes) {
    let [from, to] = [placeInSharedText(text, change.from), placeInSharedText(text, change.to)];
    let {insert} = change;
    // Where a CRLF is split, or a lone CR and an LF meet, the unchanged half changes its meaning too.
    const [next, previous] = [insert[0] ?? to.after, insert.at(-1) ?? from.before];
    const changesCr = from.before === "\r" && (from.after === "\n" || next === "\n");
    const changesLf = to.after === "\n" && (to.before === "\r" || previous === "\r");
    if (changesCr) [from, insert] = [placeInSharedText(text, from.offset - 1), `\r${insert}`];
    if (changesLf) [to, insert] = [placeInSharedText(text, to.offset + 1), `${insert}\n`];

    docChanges.push({from: from.pos, to: to.pos, insert: linesOf(insert)});
    const [first, last] = [doc.lineAt(from.pos).number, doc.lineAt(to.pos).number];
    const inserted = endingsOf(insert);
    if (first < last || inserted.lines > 1)
      endingChanges.push({from: endings.line(first).from, to: endings.line(last).from, insert: inserted});
  }
  const editorChanges = ChangeSet.of(docChanges, doc.length);
  return {
    editorChanges,
    text: {
      doc: editorChanges.apply(doc),
      endings: ChangeSet.of(endingChanges, endings.length).apply(endings),
    },
  };
}

const splitsSurrogatePair = (doc: Text, pos: number): boolean =>
  /[\ud800-\udbff][\udc00-\udfff]/.test(doc.sliceString(Math.max(0, pos - 1), pos + 1));

/**
 * Translates changes of the editor document, which lead to `next`, for the shared text. New lines take the prevailing
 * ending. Yjs replaces both halves of a surrogate pair that is split, so a pair is always replaced as a whole.
 */
export function toSharedChanges(text: MappedText, changes: ChangeSet, next: Text): TextChange[] {
  const sharedChanges: TextChange[] = [];
  let lineEnding: string | undefined;
  changes.iterChanges((fromA, toA, fromB, toB) => {
    const left = splitsSurrogatePair(text.doc, fromA) || splitsSurrogatePair(next, fromB) ? 1 : 0;
    const right = splitsSurrogatePair(text.doc, toA) || splitsSurrogatePair(next, toB) ? 1 : 0;
    const from = placeInEditor(text, fromA - left);
    const to = placeInEditor(text, toA + right);
    let insert = next.sliceString(fromB - left, toB + right).toWellFormed();
    if (insert.includes("\n")) {
      lineEnding ??= prevailingLineEnding(text.endings.iterLines());
      insert = insert.replaceAll("\n", lineEnding);
    }
    // A lone CR that ends up before an LF would merge with it into one line break.
    if (from.before === "\r" && (insert + to.after).startsWith("\n")) insert = `\n${insert}`;
    if (insert.endsWith("\r") && to.after === "\n") insert += "\n";
    sharedChanges.push({from: from.offset, to: to.offset, insert});
  });
  return sharedChanges;
}
