import {FolderGit2, Plus, RefreshCw} from "lucide-react";
import {type ReactNode, useEffect, useRef, useState} from "react";
import {
  isGitHistoryRepository,
  type RepositoryConflict,
  type RepositoryReference,
  repositoryTotals,
} from "#shared/service/records.ts";
import {Button, IconButton, Notice, Spinner} from "#src/kit/controls.tsx";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {
  createRepositoryClient,
  repositoryVersionKey,
} from "#src/lib/workspace/project-files/repository-client.ts";
import {createRepositoryFiles, keptFileDrafts} from "#src/lib/workspace/project-files/repository-files.ts";
import {formatFileSize, isFileDraftChanged} from "#src/lib/workspace/project-files/text-draft.ts";
import {useDraftGuard} from "../pane/draft-guard.tsx";
import {PaneHeading, PaneMessages} from "../pane/pane-parts.tsx";
import {DraftDialogs, ReviewDialog} from "./file-dialogs.tsx";
import {FileEditor} from "./file-editor.tsx";
import {FileList} from "./file-list.tsx";
import "./project-files.css";

export interface RepositoryFilesPanelProps {
  readonly roomId: string;
  readonly token: string;
  /** The room's latest version; a change reloads the listing. */
  readonly reference: RepositoryReference;
  readonly conflicts: readonly RepositoryConflict[];
  /** Each new non-zero value asks for a new-file draft. */
  readonly createRequest?: number;
  readonly lineWrap: boolean;
  /** Receives "" when no existing file is open. */
  readonly onSelectFile: (path: string) => void;
  /** Shown before the heading's own controls. */
  readonly tools?: ReactNode;
}

/** Browses and edits the files of a project that has a repository. Mount one per account and project. */
export function RepositoryFilesPanel(props: RepositoryFilesPanelProps) {
  const {roomId, token, reference, conflicts, createRequest = 0, lineWrap, tools} = props;
  const latest = useLatest(props);
  const [files] = useState(() =>
    createRepositoryFiles({
      client: () => createRepositoryClient(latest.current.roomId, latest.current.token),
      onSelectFile: path => latest.current.onSelectFile(path),
      draft: keptFileDrafts.get(roomId),
    }),
  );
  const {listing, loading, preparing, editing, error, notice, draft} = useStore(files.state);
  const [isReviewing, setReviewing] = useState(false);

  useEffect(() => files.start(), [files]);
  useEffect(() => keptFileDrafts.attach(roomId, files.unsavedDraft), [files, roomId]);
  useDraftGuard(files.confirmLeave, isFileDraftChanged(draft));

  const source = JSON.stringify([
    roomId,
    token,
    repositoryVersionKey(reference),
    conflicts.map(({id}) => id),
  ]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: `source` changes whenever the listing is outdated
  useEffect(() => void files.loadRepositoryListing(), [files, source]);

  const canCreate = listing !== null && !editing;
  const handledCreateRequest = useRef(0);
  useEffect(() => {
    if (!canCreate || createRequest === 0 || createRequest === handledCreateRequest.current) return;
    handledCreateRequest.current = createRequest;
    files.requestSelection({kind: "new"});
  }, [files, canCreate, createRequest]);

  const shownConflicts = listing?.conflicts ?? (isGitHistoryRepository(reference) ? [] : conflicts);
  const {fileCount = listing?.files.length, totalBytes} = repositoryTotals(listing?.reference ?? reference);
  const totals = [
    fileCount !== undefined && `${fileCount.toLocaleString()} files`,
    formatFileSize(totalBytes),
  ];

  return (
    <div className="workspace-pane">
      <PaneHeading icon={<FolderGit2 size={16} aria-hidden="true" />} title="Project files">
        {tools}
        {shownConflicts.length > 0 && (
          <Button onClick={() => setReviewing(true)}>{shownConflicts.length} to review</Button>
        )}
        <IconButton label="Refresh project files" busy={loading} disabled={editing} onClick={files.refresh}>
          <RefreshCw size={15} />
        </IconButton>
        <Button disabled={!canCreate} onClick={() => files.requestSelection({kind: "new"})}>
          <Plus size={14} />
          New file
        </Button>
      </PaneHeading>
      <PaneMessages error={error} notice={notice} />
      {preparing && (
        <Notice banner icon={<Spinner />}>
          Preparing project files…
        </Notice>
      )}
      <div className="pane-columns">
        <FileList files={files} />
        <FileEditor files={files} lineWrap={lineWrap} />
      </div>
      <div className="status-bar">
        <span className="pane-label">{totals.filter(Boolean).join(" · ")}</span>
        <span>Saved project</span>
      </div>
      {isReviewing && (
        <ReviewDialog files={files} conflicts={shownConflicts} onClose={() => setReviewing(false)} />
      )}
      <DraftDialogs files={files} />
    </div>
  );
}
