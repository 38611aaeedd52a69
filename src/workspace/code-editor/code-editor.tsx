import {Compartment, EditorState} from "@codemirror/state";
import {EditorView} from "@codemirror/view";
import type {HocuspocusProvider} from "@hocuspocus/provider";
import {useCallback, useEffect, useEffectEvent, useRef, useSyncExternalStore} from "react";
import * as Y from "yjs";
import {languageFor} from "./editor-languages.ts";
import {editorSetup} from "./editor-setup.ts";
import {peerCarets} from "./peer-carets.ts";
import {bindSharedText} from "./shared-text-binding.ts";
import "./code-editor.css";

export interface CodeEditorProps {
  readonly doc: Y.Doc;
  readonly provider: Pick<HocuspocusProvider, "awareness">;
  /** A key of the document's `files` map. */
  readonly path: string;
  /** Edits can reach the service. The editor is read-only otherwise. */
  readonly connected: boolean;
  readonly lineWrap?: boolean;
}

/** Where the user was, so that rebuilding the editor on a reconnect does not jump to the top. */
interface EditorPlace {
  readonly text: Y.Text;
  readonly caret: number;
  readonly scroll: ReturnType<EditorView["scrollSnapshot"]>;
  readonly hadFocus: boolean;
}

/** Follows the map entry: a new file may arrive after its path is selected, and an agent may replace one. */
function useSharedText(doc: Y.Doc, path: string): Y.Text | undefined {
  const files = doc.getMap("files");
  const subscribe = useCallback(
    (onChange: () => void) => {
      files.observe(onChange);
      return () => files.unobserve(onChange);
    },
    [files],
  );
  const text = useSyncExternalStore(subscribe, () => files.get(path));
  return text instanceof Y.Text ? text : undefined;
}

const wrapSlot = new Compartment();
const wrapping = (lineWrap: boolean) => (lineWrap ? EditorView.lineWrapping : []);

/** Edits one shared file together with the project's other members. Import it lazily: CodeMirror is large. */
export function CodeEditor({doc, provider, path, connected, lineWrap = false}: CodeEditorProps) {
  const host = useRef<HTMLDivElement>(null);
  const editor = useRef<EditorView>(undefined);
  const place = useRef<EditorPlace>(undefined);
  const text = useSharedText(doc, path);
  const currentWrapping = useEffectEvent(() => wrapping(lineWrap));

  useEffect(() => {
    const {awareness} = provider;
    if (!text || !awareness || !host.current) return;
    const binding = bindSharedText(text);
    const previous = place.current?.text === text ? place.current : undefined;
    const view = new EditorView({
      parent: host.current,
      doc: binding.doc,
      selection: previous && {anchor: Math.min(previous.caret, binding.doc.length)},
      scrollTo: previous?.scroll,
      extensions: [
        binding.extension,
        editorSetup,
        languageFor(path) ?? [],
        wrapSlot.of(currentWrapping()),
        peerCarets(binding, awareness),
        EditorView.editable.of(connected),
        EditorState.readOnly.of(!connected),
        EditorView.contentAttributes.of({
          "aria-label": `Edit ${path}`,
          "data-testid": "code-editor",
          // Keeps the read-only editor focusable, for selecting and scrolling by keyboard.
          tabindex: "0",
        }),
      ],
    });
    editor.current = view;
    if (previous?.hadFocus) view.focus();
    return () => {
      const caret = view.state.selection.main.head;
      place.current = {text, caret, scroll: view.scrollSnapshot(), hadFocus: view.hasFocus};
      editor.current = undefined;
      view.destroy();
    };
  }, [text, provider, path, connected]);

  useEffect(() => editor.current?.dispatch({effects: wrapSlot.reconfigure(wrapping(lineWrap))}), [lineWrap]);

  return <div ref={host} className="editor-host" />;
}
