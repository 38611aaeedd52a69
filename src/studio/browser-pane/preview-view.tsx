import {Globe} from "lucide-react";
import {useMemo} from "react";
import {Button} from "#src/kit/controls.tsx";
import {useConnectionStatus, useRoom, useSharedFiles} from "#src/lib/studio/room/room-context.ts";
import {focusComposer} from "#src/lib/studio/state/studio-focus.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {buildPreviewDocument} from "#src/lib/workspace/preview/preview-document.ts";
import {useStudio} from "../studio-context.ts";
import {LivePreview} from "./live-preview.tsx";
import {PaneEmptyState} from "./pane-empty-state.tsx";

function sourceText(syncing: boolean, connected: boolean, hasFiles: boolean): string {
  if (syncing) return "Syncing shared files…";
  if (!connected) return "Files reconnecting";
  return hasFiles ? "From your shared files" : "Ready for your first idea";
}

export function PreviewView() {
  const name = useRoom(room => room.name);
  const files = useSharedFiles();
  const syncing = useConnectionStatus(status => status.syncing);
  const connected = useConnectionStatus(status => status.documentConnected);
  const html = useMemo(() => buildPreviewDocument(files), [files]);
  const fileCount = Object.keys(files).length;
  return (
    <>
      <p className="location-bar">
        <Globe size={13} aria-hidden="true" />
        <span>{html ? `${name.toLowerCase().replace(/\s+/g, "-")}.preview` : "Project preview"}</span>
        {html && <span className="tag">Local preview</span>}
      </p>
      {html ? <LivePreview html={html} /> : <NoPreview syncing={syncing} hasFiles={fileCount > 0} />}
      <p className="status-bar">
        <span className="status-dot" data-offline={!connected || undefined} />
        <span>{sourceText(syncing, connected, fileCount > 0)}</span>
        <span className="status-bar-end">
          {fileCount > 0 ? countText(fileCount, "file") : "No files yet"}
        </span>
      </p>
    </>
  );
}

function NoPreview({syncing, hasFiles}: {readonly syncing: boolean; readonly hasFiles: boolean}) {
  const {state, closeBrowserPane} = useStudio();
  if (syncing)
    return (
      <PaneEmptyState title="Opening your project…">
        Your shared files will be here in a moment.
      </PaneEmptyState>
    );

  const startBuilding = () => {
    state.patch({destination: "ai"});
    if (state.get().narrow) void closeBrowserPane();
    else focusComposer();
  };
  return (
    <PaneEmptyState
      title={hasFiles ? "No preview yet" : "Your project starts here"}
      action={<Button onClick={startBuilding}>{hasFiles ? "Keep building" : "Start building"}</Button>}
    >
      {hasFiles
        ? "Your preview will appear when your project has a web page."
        : "Describe what you want to build. Your preview will appear here as your project takes shape."}
    </PaneEmptyState>
  );
}
