import {getIndentation, type IndentContext, indentService} from "@codemirror/language";
import {
  type ChangeSpec,
  EditorSelection,
  EditorState,
  type Extension,
  Prec,
  type Text,
  type Transaction,
} from "@codemirror/state";
import {
  type Command,
  Decoration,
  EditorView,
  keymap,
  MatchDecorator,
  ViewPlugin,
  type ViewUpdate,
} from "@codemirror/view";
import {ySyncAnnotation} from "y-codemirror.next";

const charAt = (doc: Text, pos: number) => (pos < 0 ? "" : doc.sliceString(pos, pos + 1));
const splitsCrlf = (doc: Text, pos: number) => charAt(doc, pos - 1) === "\r" && charAt(doc, pos) === "\n";

const hidden = Decoration.replace({});
const trailingCr = new MatchDecorator({
  regexp: /\r$/g,
  decoration: (_match, view, pos) => (splitsCrlf(view.state.doc, pos + 1) ? hidden : null),
});

const hideCr = ViewPlugin.define(
  view => ({
    decorations: trailingCr.createDeco(view),
    update(update: ViewUpdate) {
      if (update.docChanged || update.viewportChanged) this.decorations = trailingCr.createDeco(view);
    },
  }),
  {decorations: plugin => plugin.decorations},
);

/** The follow-up changes that complete every CRLF that `tr` broke, and give new lines the first line's ending. */
function endingRepairs(tr: Transaction): ChangeSpec[] {
  const [before, after] = [tr.startState.doc, tr.newDoc];
  const isCrlfFile = splitsCrlf(before, before.line(1).to);
  const repairs = new Map<number, ChangeSpec>();
  const remove = (from: number) => repairs.set(from, {from, to: from + 1});
  const addCr = (from: number) => splitsCrlf(after, from) || repairs.set(from, {from, insert: "\r"});

  tr.changes.iterChanges((fromA, toA, fromB, toB, inserted) => {
    const text = inserted.toString();
    if (splitsCrlf(before, fromA) && !splitsCrlf(after, fromB)) remove(fromB - 1);
    if (isCrlfFile) for (const {index} of text.matchAll(/\n/g)) addCr(fromB + index);
    // A line that was moved to the end of the file brings its CR along.
    if (text.endsWith("\r") && toB === after.length) remove(toB - 1);
    if (!splitsCrlf(before, toA)) return;
    const deletesOnlyCr = toA - fromA === 1 && text === "";
    if (deletesOnlyCr) remove(toB);
    else addCr(toB);
  });
  return [...repairs.values()];
}

const repairEndings = EditorState.transactionFilter.of(tr => {
  // Changes from the shared text must be applied exactly, or the offsets would diverge.
  const changes = tr.docChanged && !tr.annotation(ySyncAnnotation) ? endingRepairs(tr) : [];
  return changes.length > 0 ? [tr, {changes, sequential: true}] : tr;
});

const keepCaretBeforeCr = EditorState.transactionFilter.of(tr => {
  const clamp = (pos: number) => (splitsCrlf(tr.newDoc, pos) ? pos - 1 : pos);
  const {ranges, mainIndex} = tr.newSelection;
  if (ranges.every(({from, to}) => clamp(from) === from && clamp(to) === to)) return tr;
  const clamped = ranges.map(({anchor, head, goalColumn}) =>
    EditorSelection.range(clamp(anchor), clamp(head), goalColumn),
  );
  return [tr, {selection: EditorSelection.create(clamped, mainIndex), sequential: true}];
});

/** Steps over the CR and returns false, so that the key's usual command then crosses the LF. */
const skipCr: Command = view => {
  const {doc, selection} = view.state;
  const ranges = selection.ranges.map(range => {
    const next = range.head + 1;
    return splitsCrlf(doc, next) ? EditorSelection.range(range.empty ? next : range.anchor, next) : range;
  });
  const skipped = EditorSelection.create(ranges, selection.mainIndex);
  if (!skipped.eq(selection)) view.dispatch({selection: skipped, filter: false});
  return false;
};

const forwardKeys = [{key: "ArrowRight"}, {key: "Mod-ArrowRight", mac: "Alt-ArrowRight"}, {mac: "Ctrl-f"}];

/** Guards against recursion: `getIndentation` calls the indent services before it consults the syntax. */
const resolving = new WeakSet<IndentContext>();

/** Where the syntax gives no indentation, Enter copies the leading whitespace, which includes a blank line's CR. */
const blankLineIndent = indentService.of((context, pos) => {
  const {text} = context.state.doc.lineAt(pos);
  if (resolving.has(context) || !/^[ \t]*\r$/.test(text)) return undefined;
  resolving.add(context);
  const fromSyntax = getIndentation(context, pos);
  resolving.delete(context);
  return fromSyntax ?? context.countColumn(text, text.length - 1);
});

/**
 * Makes a CRLF look and behave like one line break. By default CodeMirror drops the CR, which would shift its
 * offsets against the shared text, so here the CR stays in the document as the last character of its line.
 */
export const crlfSupport: Extension = [
  EditorState.lineSeparator.of("\n"),
  EditorView.clipboardInputFilter.of(pasted => pasted.replace(/\r\n?/g, "\n")),
  // A whole line is only pasted as a line if the filtered input equals the copied text.
  EditorView.clipboardOutputFilter.of(copied => copied.replace(/\r(?=\n|$)/g, "")),
  Prec.high([hideCr, keymap.of(forwardKeys.map(key => ({...key, run: skipCr, shift: skipCr})))]),
  // Filters run from last to first.
  keepCaretBeforeCr,
  repairEndings,
  blankLineIndent,
];
