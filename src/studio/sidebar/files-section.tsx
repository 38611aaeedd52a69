import {File, FolderTree, Plus} from "lucide-react";
import {type RepositoryReference, repositoryTotals} from "#shared/service/records.ts";
import {EmptyNote, IconButton} from "#src/kit/controls.tsx";
import {viewOf} from "#src/lib/people/presence/presence-fields.ts";
import {isSameJson} from "#src/lib/state/equal-entries.ts";
import {shallowEqual} from "#src/lib/state/use-store.ts";
import {
  useConnectionStatus,
  usePresence,
  useRoom,
  useSharedFiles,
} from "#src/lib/studio/room/room-context.ts";
import {isWorkSurfaceVisible, sortedFilePaths} from "#src/lib/studio/state/studio-state.ts";
import {useCurrentFile, useStudio, useStudioState} from "../studio-context.ts";

export const FILES_SECTION_ID = "project-files";

export function FilesSection() {
  const {openDialog} = useStudio();
  const repository = useRoom(room => room.projectRepository);
  return (
    <section id={FILES_SECTION_ID} className="sidebar-section" aria-label="Files">
      <div className="sidebar-heading">
        <h2>Files</h2>
        {!repository && (
          <IconButton label="New file" onClick={() => openDialog({kind: "file"})}>
            <Plus size={15} />
          </IconButton>
        )}
      </div>
      {repository ? <BrowseRow repository={repository} /> : <SharedFileList />}
    </section>
  );
}

function BrowseRow({repository}: {readonly repository: RepositoryReference}) {
  const {fileCount} = repositoryTotals(repository);
  const {openBrowserPane, closeMobileSidebar} = useStudio();
  const browse = () => {
    openBrowserPane();
    closeMobileSidebar("workspace");
  };
  return (
    <button type="button" className="sidebar-row" onClick={browse}>
      <FolderTree size={15} aria-hidden="true" />
      <span>Browse {fileCount?.toLocaleString()} project files</span>
    </button>
  );
}

function SharedFileList() {
  const {openFile, memberId} = useStudio();
  const paths = useSharedFiles(sortedFilePaths, shallowEqual);
  const syncing = useConnectionStatus(status => status.syncing);
  const currentFile = useCurrentFile();
  const showsCode = useStudioState(state => isWorkSurfaceVisible(state) && state.view === "code");
  const editors = usePresence(
    presence =>
      presence.flatMap(state => {
        const view = viewOf(state);
        const {user} = state;
        return user.id !== memberId && view?.pane === "code" ? [{user, path: view.filePath}] : [];
      }),
    isSameJson,
  );

  if (paths.length === 0)
    return <EmptyNote compact>{syncing ? "Opening shared files…" : "No files yet."}</EmptyNote>;
  return (
    <ul>
      {paths.map(path => {
        const editor = editors.find(entry => entry.path === path)?.user;
        return (
          <li key={path}>
            <button
              type="button"
              className="sidebar-row"
              title={path}
              aria-current={showsCode && path === currentFile ? "true" : undefined}
              onClick={() => openFile(path)}
            >
              <File size={15} aria-hidden="true" />
              <span>{path}</span>
              {editor && (
                <i
                  className="presence-dot"
                  role="img"
                  aria-label={`${editor.name} is here`}
                  title={`${editor.name} is here`}
                  style={{backgroundColor: editor.color}}
                />
              )}
            </button>
          </li>
        );
      })}
    </ul>
  );
}
