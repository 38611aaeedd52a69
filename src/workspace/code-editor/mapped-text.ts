import {ChangeSet, type ChangeSpec, Text} from "@codemirror/state";
import {lineEndingsIn, normalizeLineEndings, prevailingLineEnding} from "#src/lib/text/line-endings.ts";

/** An editor document, in which every line break is one LF, and what it takes to find its place in the shared text. */
export interface MappedText {
  readonly doc: Text;
  /** Line n holds the ending of the document's line n. A tree finds a line's offset in logarithmic time. */
  readonly endings: Text;
}

/** Offsets are those of the shared text before any of the changes. */
export interface SharedChange {
  readonly from: number;
  readonly to: number;
  readonly insert: string;
}

const endingsOf = (shared: string): Text => Text.of([...lineEndingsIn(shared), ""]);
const linesOf = (shared: string): Text => Text.of(normalizeLineEndings(shared).split("\n"));

export const mapText = (shared: string): MappedText => ({doc: linesOf(shared), endings: endingsOf(shared)});

/** Each earlier line adds its ending and one separator to `endings`, and has one line break in the document. */
const lineStart = ({doc, endings}: MappedText, line: number): number =>
  doc.line(line).from + endings.line(line).from - 2 * (line - 1);

export function toSharedOffset(text: MappedText, pos: number): number {
  const line = text.doc.lineAt(pos);
  return lineStart(text, line.number) + pos - line.from;
}

/** An offset inside a CRLF becomes the end of its line. */
export function toEditorOffset(text: MappedText, offset: number): number {
  let [first, last] = [1, text.doc.lines];
  while (first < last) {
    const middle = Math.ceil((first + last) / 2);
    if (lineStart(text, middle) <= offset) first = middle;
    else last = middle - 1;
  }
  const line = text.doc.line(first);
  return Math.min(line.from + Math.max(0, offset - lineStart(text, first)), line.to);
}

/** The shared text's character at `offset` if it belongs to a line ending, or "". */
function endingCharAt(text: MappedText, offset: number): string {
  const line = text.doc.lineAt(toEditorOffset(text, offset));
  return text.endings.line(line.number).text[offset - toSharedOffset(text, line.to)] ?? "";
}

/** Includes the CR or LF next to a change that splits a CRLF, or that makes a lone CR and an LF meet. */
function widenToLineEndings(text: MappedText, {from, to, insert}: SharedChange): SharedChange {
  const [before, after] = [endingCharAt(text, from - 1), endingCharAt(text, to)];
  const next = [endingCharAt(text, from), (insert + after)[0]];
  const previous = [endingCharAt(text, to - 1), (before + insert).at(-1)];
  const left = before === "\r" && next.includes("\n") ? before : "";
  const right = after === "\n" && previous.includes("\r") ? after : "";
  return {from: from - left.length, to: to + right.length, insert: left + insert + right};
}

/** Applies changes of the shared text, and returns the same changes for the editor document. */
export function applySharedChanges(text: MappedText, changes: readonly SharedChange[]) {
  const {doc, endings} = text;
  const [docChanges, endingChanges]: [ChangeSpec[], ChangeSpec[]] = [[], []];
  for (const change of changes) {
    const {from, to, insert} = widenToLineEndings(text, change);
    const [start, end] = [toEditorOffset(text, from), toEditorOffset(text, to)];
    const [first, last] = [doc.lineAt(start).number, doc.lineAt(end).number];
    docChanges.push({from: start, to: end, insert: linesOf(insert)});
    endingChanges.push({
      from: endings.line(first).from,
      to: endings.line(last).from,
      insert: endingsOf(insert),
    });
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
export function toSharedChanges(text: MappedText, changes: ChangeSet, next: Text): SharedChange[] {
  const sharedChanges: SharedChange[] = [];
  let lineEnding: string | undefined;
  changes.iterChanges((fromA, toA, fromB, toB) => {
    const left = splitsSurrogatePair(text.doc, fromA) || splitsSurrogatePair(next, fromB) ? 1 : 0;
    const right = splitsSurrogatePair(text.doc, toA) || splitsSurrogatePair(next, toB) ? 1 : 0;
    const from = toSharedOffset(text, fromA - left);
    const to = toSharedOffset(text, toA + right);
    let insert = next.sliceString(fromB - left, toB + right).toWellFormed();
    if (insert.includes("\n")) {
      lineEnding ??= prevailingLineEnding(text.endings.iterLines());
      insert = insert.replaceAll("\n", lineEnding);
    }
    // A lone CR that ends up before an LF would merge with it into one line break.
    const after = endingCharAt(text, to);
    if (endingCharAt(text, from - 1) === "\r" && (insert + after).startsWith("\n")) insert = `\n${insert}`;
    if (insert.endsWith("\r") && after === "\n") insert += "\n";
    sharedChanges.push({from, to, insert});
  });
  return sharedChanges;
}
