import {ChevronsUpDown, File} from "lucide-react";
import {StatusLine} from "#src/kit/controls.tsx";
import {lazyComponent} from "#src/kit/lazy-component.tsx";
import {usePersonalCustomization} from "#src/lib/people/personal/personal-customization.ts";
import {shallowEqual} from "#src/lib/state/use-store.ts";
import {useConnectionStatus, useRoomContext, useSharedFiles} from "#src/lib/studio/room/room-context.ts";
import {sortedFilePaths} from "#src/lib/studio/state/studio-state.ts";
import {countLines, countText} from "#src/lib/text/text-limits.ts";
import {useCurrentFile, useStudio, useStudioState} from "../studio-context.ts";
import {PaneEmptyState} from "./pane-empty-state.tsx";
import {PaneErrorBoundary} from "./pane-error.tsx";

const CodeEditor = lazyComponent(
  async () => ({default: (await import("#src/workspace/code-editor/code-editor.tsx")).CodeEditor}),
  <div className="pane-empty">
    <StatusLine kind="busy">Opening editor…</StatusLine>
  </div>,
);

export function CodeView() {
  const path = useCurrentFile();
  const visible = useStudioState(({view}) => view === "code");
  const {lineWrap} = usePersonalCustomization(useStudio().accountId);
  const {presence} = useRoomContext();
  const {doc, provider, documentConnected, syncing} = useConnectionStatus();
  const connected = documentConnected && !syncing;
  const offlineText = syncing ? "Syncing shared files…" : "Editor reconnecting";
  return (
    <>
      <div className="location-bar">
        <FilePicker path={path} />
        {!documentConnected && <span className="tag">Reconnecting · read only</span>}
      </div>
      {doc && provider && path ? (
        <PaneErrorBoundary>
          <CodeEditor {...{doc, provider, presence, path, connected, visible, lineWrap}} />
        </PaneErrorBoundary>
      ) : (
        <PaneEmptyState title={syncing ? "Opening the shared project…" : "No files yet"}>
          {syncing ? "Your files will be here in a moment." : "Create a file to start building."}
        </PaneEmptyState>
      )}
      <p className="status-bar">
        <span className="status-dot" data-offline={!connected || undefined} />
        <span>{connected ? "Shared editing connected" : offlineText}</span>
        {path && <LineCount path={path} />}
      </p>
    </>
  );
}

/** The current path, under a transparent native select. */
function FilePicker({path}: {readonly path: string}) {
  const {openFile} = useStudio();
  const paths = useSharedFiles(sortedFilePaths, shallowEqual);
  return (
    <div className="file-picker" title={path}>
      <File size={13} aria-hidden="true" />
      <span>{path || "No file selected"}</span>
      <ChevronsUpDown size={12} aria-hidden="true" />
      <select
        aria-label="Select project file"
        value={path}
        disabled={paths.length === 0}
        onChange={event => openFile(event.target.value)}
      >
        {paths.map(option => (
          <option key={option} value={option}>
            {option}
          </option>
        ))}
      </select>
    </div>
  );
}

function LineCount({path}: {readonly path: string}) {
  const lines = useSharedFiles(files => countLines(files[path] ?? ""));
  return <span className="status-bar-end">{countText(lines, "line")}</span>;
}
