import {type ChangeDesc, type Extension, type Range, StateEffect} from "@codemirror/state";
import {
  Decoration,
  type DecorationSet,
  type EditorView,
  ViewPlugin,
  type ViewUpdate,
  WidgetType,
} from "@codemirror/view";
import type {Awareness} from "y-protocols/awareness";
import {fieldOf} from "#shared/service/fields.ts";
import type {PresenceState} from "#src/lib/people/presence/presence-fields.ts";
import {sameEntries} from "#src/lib/state/equal-entries.ts";
import type {ReadableStore} from "#src/lib/state/store.ts";
import type {SharedTextBinding} from "./shared-text-binding.ts";

const DEFAULT_COLOR = "#30bced";
const DEFAULT_NAME = "Anonymous";
/** Gives the caret a line box without adding a break opportunity. */
const WORD_JOINER = "\u2060";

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

/** Round-trips a member's colour through the CSS parser, so that the result is a colour and nothing else. */
function parseColor(value: string | undefined): string | undefined {
  const {style} = document.createElement("span");
  style.color = value ?? "";
  // Values with `var()` and the like are kept unparsed, whatever else they contain.
  return /^(?:[a-z]+|[a-z]+\([^()]*\))$/.test(style.color) ? style.color : undefined;
}

interface EditorSelection {
  readonly anchor: number;
  readonly head: number;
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

function peerDecorations(
  view: EditorView,
  {user}: PresenceState,
  {anchor, head}: EditorSelection,
): Range<Decoration>[] {
  const color = parseColor(user.color) ?? DEFAULT_COLOR;
  const widget = new CaretWidget(user.name || DEFAULT_NAME, color);
  const caret = Decoration.widget({widget, side: head > anchor ? -1 : 1}).range(head);
  if (anchor === head) return [caret];

  const tint = `color-mix(in srgb, ${color} 20%, transparent)`;
  return [...selectionDecorations(view, Math.min(anchor, head), Math.max(anchor, head), tint), caret];
}

/** The cursor stays published after blur, so peers keep seeing where this user last was. */
function publishCursor(view: EditorView, binding: SharedTextBinding, awareness: Awareness): void {
  if (!view.hasFocus) return;
  const cursor = binding.toSharedSelection(view.state.selection.main);
  if (JSON.stringify(cursor) !== JSON.stringify(fieldOf(awareness.getLocalState(), "cursor")))
    awareness.setLocalStateField("cursor", cursor);
}

/** Finds the selections of peers, also of those who have not selected anything since the text was replaced. */
function createPeerSelections(binding: SharedTextBinding) {
  const known = new Map<number, EditorSelection & {readonly cursor: string}>();
  return {
    find({clientId, cursor}: PresenceState): EditorSelection | undefined {
      const selection = binding.toEditorSelection(cursor);
      if (!selection && !known.has(clientId)) return undefined;
      const json = JSON.stringify(cursor);
      if (selection) known.set(clientId, {...selection, cursor: json});
      else if (known.get(clientId)?.cursor !== json) known.delete(clientId);
      return known.get(clientId);
    },

    map(changes: ChangeDesc): void {
      for (const [clientId, {anchor, head, cursor}] of known)
        known.set(clientId, {anchor: changes.mapPos(anchor), head: changes.mapPos(head), cursor});
    },
  };
}

/** Publishes the local selection and shows those of the other windows in `presence`. */
export function peerCarets(
  binding: SharedTextBinding,
  awareness: Awareness,
  presence: ReadableStore<readonly PresenceState[]>,
): Extension {
  const listPeers = () => presence.get().filter(({clientId}) => clientId !== awareness.clientID);
  return ViewPlugin.define(
    view => {
      let peers = listPeers();
      const selections = createPeerSelections(binding);
      const decorate = (): DecorationSet =>
        Decoration.set(
          peers.flatMap(peer => {
            const selection = selections.find(peer);
            return selection ? peerDecorations(view, peer, selection) : [];
          }),
          true,
        );
      const unsubscribe = presence.subscribe(() => {
        const next = listPeers();
        if (sameEntries(next, peers)) return;
        peers = next;
        view.dispatch({effects: peersChanged.of(null)});
      });
      return {
        decorations: decorate(),
        update(update: ViewUpdate) {
          publishCursor(view, binding, awareness);
          selections.map(update.changes);
          const isStale =
            update.docChanged ||
            update.viewportChanged ||
            update.transactions.some(({effects}) => effects.some(e => e.is(peersChanged)));
          if (isStale) this.decorations = decorate();
        },
        destroy: unsubscribe,
      };
    },
    {decorations: plugin => plugin.decorations},
  );
}
