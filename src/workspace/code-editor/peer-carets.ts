import {type Extension, type Range, StateEffect} from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  type EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from "@codemirror/view";
import type {Awareness} from "y-protocols/awareness";
import * as Y from "yjs";
import {fieldOf, textOf} from "#shared/service/fields.ts";

const DEFAULT_COLOR = "#30bced";
const DEFAULT_NAME = "Anonymous";
/** Gives the caret a line box without adding a break opportunity. */
const WORD_JOINER = "\u2060";

/** The `cursor` field of an awareness state. Relative positions survive concurrent edits. */
interface EditorSelection {
  readonly anchor: Y.RelativePosition;
  readonly head: Y.RelativePosition;
}

const peersChanged = StateEffect.define<null>();

class CaretWidget extends WidgetType {
  readonly name: string;
  readonly color: string;

  constructor(name: string, color: string) {
    super();
    this.name = name;
    this.color = color;
  }

  override eq(other: CaretWidget): boolean {
    return other.name === this.name && other.color === this.color;
  }

  toDOM(): HTMLElement {
    const caret = document.createElement("span");
    caret.className = "peer-caret";
    caret.ariaHidden = "true";
    caret.dataset.name = this.name;
    caret.style.color = this.color;
    caret.textContent = WORD_JOINER;
    return caret;
  }
}

/** Round-trips a peer's colour through the CSS parser, so that the result is a colour and nothing else. */
function parseColor(value: string | undefined): string | undefined {
  const {style} = document.createElement("span");
  style.color = value ?? "";
  // Values with `var()` and the like are kept unparsed, whatever else they contain.
  return /^(?:[a-z]+|[a-z]+\([^()]*\))$/.test(style.color) ? style.color : undefined;
}

/** The index of a relative position in `text`; none if it is malformed or belongs to another file. */
function indexIn(text: Y.Text, position: unknown): number | undefined {
  if (!position || !text.doc) return undefined;
  try {
    const relative = Y.createRelativePositionFromJSON(position);
    // Files are never root types, and resolving a root's name would create it in the document.
    if (relative.tname !== null) return undefined;
    const absolute = Y.createAbsolutePositionFromRelativePosition(relative, text.doc);
    return absolute?.type === text && Number.isInteger(absolute.index) ? absolute.index : undefined;
  } catch {
    // One peer's malformed cursor must not hide the others.
    return undefined;
  }
}

/** Highlights the ends of a selection as text, and the lines between them in full. */
function selectionDecorations(view: EditorView, from: number, to: number, tint: string): Range<Decoration>[] {
  const spec = {class: "peer-selection", attributes: {style: `background-color: ${tint}`}};
  const [mark, wholeLine] = [Decoration.mark(spec), Decoration.line(spec)];
  const {doc} = view.state;
  const [first, last] = [doc.lineAt(from), doc.lineAt(to)];
  if (first.number === last.number) return [mark.range(from, to)];
  return [
    ...(from < first.to ? [mark.range(from, first.to)] : []),
    ...view.viewportLineBlocks
      .filter(line => line.from > first.to && line.to < last.from)
      .map(line => wholeLine.range(line.from)),
    ...(last.from < to ? [mark.range(last.from, to)] : []),
  ];
}

function peerDecorations(view: EditorView, text: Y.Text, peer: unknown): Range<Decoration>[] {
  const cursor = fieldOf(peer, "cursor");
  const anchor = indexIn(text, fieldOf(cursor, "anchor"));
  const head = indexIn(text, fieldOf(cursor, "head"));
  if (anchor === undefined || head === undefined || Math.max(anchor, head) > view.state.doc.length) return [];

  const user = fieldOf(peer, "user");
  const color = parseColor(textOf(user, "color")) ?? DEFAULT_COLOR;
  const widget = new CaretWidget(textOf(user, "name") || DEFAULT_NAME, color);
  const caret = Decoration.widget({widget, side: head > anchor ? -1 : 1}).range(head);
  if (anchor === head) return [caret];

  const tint = parseColor(textOf(user, "colorLight")) ?? `color-mix(in srgb, ${color} 20%, transparent)`;
  return [...selectionDecorations(view, Math.min(anchor, head), Math.max(anchor, head), tint), caret];
}

/** The cursor stays published after blur, so peers keep seeing where this user last was. */
function publishCursor(view: EditorView, text: Y.Text, awareness: Awareness): void {
  if (!view.hasFocus) return;
  const {main} = view.state.selection;
  const cursor: EditorSelection = {
    anchor: Y.createRelativePositionFromTypeIndex(text, main.anchor),
    head: Y.createRelativePositionFromTypeIndex(text, main.head),
  };
  if (JSON.stringify(cursor) !== JSON.stringify(fieldOf(awareness.getLocalState(), "cursor")))
    awareness.setLocalStateField("cursor", cursor);
}

/**
 * Publishes the local selection and shows those of peers. It replaces the plugin of y-codemirror.next, which
 * concatenates a peer's colour into style text. Must come after the sync plugin, which updates `text`.
 */
export function peerCarets(text: Y.Text, awareness: Awareness): Extension {
  const decorate = (view: EditorView): DecorationSet =>
    Decoration.set(
      [...awareness.getStates()].flatMap(([clientId, peer]) =>
        clientId === awareness.clientID ? [] : peerDecorations(view, text, peer),
      ),
      true,
    );

  return ViewPlugin.define(
    view => {
      const onChange = (changes: Record<"added" | "updated" | "removed", number[]>) => {
        const clientIds = [...changes.added, ...changes.updated, ...changes.removed];
        if (clientIds.some(id => id !== awareness.clientID)) view.dispatch({effects: peersChanged.of(null)});
      };
      awareness.on("change", onChange);
      return {
        decorations: decorate(view),
        update(update: ViewUpdate) {
          publishCursor(view, text, awareness);
          const isStale =
            update.docChanged ||
            update.viewportChanged ||
            update.transactions.some(({effects}) => effects.some(e => e.is(peersChanged)));
          if (isStale) this.decorations = decorate(view);
        },
        destroy: () => awareness.off("change", onChange),
      };
    },
    {decorations: plugin => plugin.decorations},
  );
}
