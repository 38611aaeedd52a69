import {Annotation, type Extension, type SelectionRange} from "@codemirror/state";
import {EditorView, keymap, ViewPlugin, type ViewUpdate} from "@codemirror/view";
import * as Y from "yjs";
import {fieldOf} from "#shared/service/fields.ts";
import {
  applySharedChanges,
  mapText,
  placeInEditor,
  placeInSharedText,
  type SharedChange,
  toSharedChanges,
} from "./mapped-text.ts";

/** Relative positions in the shared text, which survive concurrent edits. Also the awareness field `cursor`. */
export interface SharedSelection {
  readonly anchor: Y.RelativePosition;
  readonly head: Y.RelativePosition;
}

/** Marks a transaction that came from the shared text, and must not be sent back. */
const isFromSharedText = Annotation.define<boolean>();

function changesOf(delta: Y.YTextEvent["delta"]): SharedChange[] {
  const changes: SharedChange[] = [];
  let [from, to, inserted] = [0, 0, ""];
  // An insertion and a deletion at one place are one change.
  for (const {retain = 0, delete: deleted = 0, insert} of [...delta, {retain: 1}]) {
    to += deleted;
    if (typeof insert === "string") inserted += insert;
    if (retain === 0) continue;
    if (to > from || inserted) changes.push({from, to, insert: inserted});
    [from, to, inserted] = [to + retain, to + retain, ""];
  }
  return changes;
}

/** Keeps an editor and a shared text in step. Undo and redo change only what this editor did. */
export function bindSharedText(shared: Y.Text) {
  let text = mapText(shared.toString());

  const toRelative = (pos: number) =>
    Y.createRelativePositionFromTypeIndex(shared, placeInEditor(text, pos).offset);
  const toSharedSelection = ({anchor, head}: SelectionRange): SharedSelection => ({
    anchor: toRelative(anchor),
    head: toRelative(head),
  });

  /** Returns undefined if the position is malformed or belongs to another file. */
  function toEditorPosition(position: unknown): number | undefined {
    if (!position || !shared.doc) return undefined;
    try {
      const relative = Y.createRelativePositionFromJSON(position);
      // Files are never root types, and resolving a root's name would create it in the document.
      if (relative.tname !== null) return undefined;
      const absolute = Y.createAbsolutePositionFromRelativePosition(relative, shared.doc);
      const isHere = absolute?.type === shared && Number.isInteger(absolute.index);
      return isHere ? placeInSharedText(text, absolute.index).pos : undefined;
    } catch {
      // One peer's malformed cursor must not hide the others.
      return undefined;
    }
  }

  function toEditorSelection(selection: unknown): {anchor: number; head: number} | undefined {
    const anchor = toEditorPosition(fieldOf(selection, "anchor"));
    const head = toEditorPosition(fieldOf(selection, "head"));
    return anchor === undefined || head === undefined ? undefined : {anchor, head};
  }

  const plugin = ViewPlugin.define(view => {
    const localEdit = {};
    const undoManager = new Y.UndoManager(shared, {trackedOrigins: new Set([localEdit])});
    const selections = new WeakMap<object, SharedSelection>();
    let selectionBefore = toSharedSelection(view.state.selection.main);
    undoManager.on("stack-item-added", ({stackItem}) => selections.set(stackItem, selectionBefore));

    const onSharedChange = (event: Y.YTextEvent, {origin}: Y.Transaction) => {
      if (origin === localEdit) return;
      // Yjs computes the delta on access, from the whole text.
      const applied = applySharedChanges(text, changesOf(event.delta));
      text = applied.text;
      view.dispatch({
        changes: applied.editorChanges,
        annotations: isFromSharedText.of(true),
        filter: false,
      });
    };
    shared.observe(onSharedChange);

    return {
      update({docChanged, transactions, changes, startState, state}: ViewUpdate): void {
        if (!docChanged || transactions.some(tr => tr.annotation(isFromSharedText))) return;
        selectionBefore = toSharedSelection(startState.selection.main);
        const sharedChanges = toSharedChanges(text, changes, state.doc);
        text = {...applySharedChanges(text, sharedChanges).text, doc: state.doc};
        shared.doc?.transact(() => {
          for (const {from, to, insert} of sharedChanges.toReversed()) {
            shared.delete(from, to - from);
            shared.insert(from, insert);
          }
        }, localEdit);
      },

      step(direction: "undo" | "redo"): boolean {
        selectionBefore = toSharedSelection(view.state.selection.main);
        const stackItem = undoManager[direction]();
        const selection = stackItem && toEditorSelection(selections.get(stackItem));
        if (selection) view.dispatch({selection, scrollIntoView: true});
        return true;
      },

      destroy(): void {
        shared.unobserve(onSharedChange);
        undoManager.destroy();
      },
    };
  });

  const undo = (view: EditorView) => view.plugin(plugin)?.step("undo") ?? false;
  const redo = (view: EditorView) => view.plugin(plugin)?.step("redo") ?? false;
  const extension: Extension = [
    plugin,
    keymap.of([
      {key: "Mod-z", run: undo, preventDefault: true},
      {key: "Mod-y", mac: "Mod-Shift-z", run: redo, preventDefault: true},
      {key: "Mod-Shift-z", run: redo, preventDefault: true},
    ]),
    EditorView.domEventHandlers({
      beforeinput: ({inputType}, view) =>
        (inputType === "historyUndo" && undo(view)) || (inputType === "historyRedo" && redo(view)),
    }),
  ];

  return {
    /** The initial document of the editor. */
    doc: text.doc,
    /** Must come before extensions that call the functions below. */
    extension,
    toSharedSelection,
    toEditorSelection,
  };
}

export type SharedTextBinding = ReturnType<typeof bindSharedText>;
