import type {RepositoryConflict} from "#shared/service/records.ts";
import {Button, ErrorLine, StatusLine, TextButton} from "#src/kit/controls.tsx";
import {ConfirmDialog} from "#src/kit/dialogs/confirm-dialog.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {useStore} from "#src/lib/state/use-store.ts";
import type {RepositoryFiles} from "#src/lib/workspace/project-files/repository-files.ts";
import {downloadFileDraft, isFileDraftChanged} from "#src/lib/workspace/project-files/text-draft.ts";
import {DiscardDialog} from "../pane/draft-guard.tsx";

/** The confirmations before the open file is deleted, replaced or left behind. */
export function DraftDialogs({files}: {files: RepositoryFiles}) {
  const {draft, pendingSelection, confirmingDelete, editing, error} = useStore(files.state);
  const isLeaving = useStore(files.leavePrompt.isOpen);
  if (!draft) return null;

  const unsaved = `${draft.path || "This file"} has unsaved changes. Download your draft or keep editing`;
  const discard = {title: "Keep your unsaved changes?", onDownload: () => downloadFileDraft(draft)};
  const cancelDelete = () => !editing && files.state.patch({confirmingDelete: false});
  return (
    <>
      {confirmingDelete && (
        <ConfirmDialog
          danger
          title="Delete this file?"
          confirmLabel="Delete file"
          busy={editing && "Deleting…"}
          error={error}
          onConfirm={() => files.saveRepositoryFile(true)}
          onCancel={cancelDelete}
        >
          Delete {draft.path} from the shared project?
          {isFileDraftChanged(draft) && " Your unsaved edits will also be discarded."}
        </ConfirmDialog>
      )}
      {pendingSelection && (
        <DiscardDialog
          {...discard}
          discardLabel="Discard changes"
          onAnswer={isDiscarded =>
            isDiscarded ? files.applySelection(pendingSelection) : files.state.patch({pendingSelection: null})
          }
        >
          {unsaved} before opening another file.
        </DiscardDialog>
      )}
      {isLeaving && (
        <DiscardDialog
          {...discard}
          discardLabel="Discard changes and leave"
          onAnswer={files.leavePrompt.answer}
        >
          {unsaved} before leaving this project.
        </DiscardDialog>
      )}
    </>
  );
}

interface ReviewDialogProps {
  readonly files: RepositoryFiles;
  readonly conflicts: readonly RepositoryConflict[];
  readonly onClose: () => void;
}

export function ReviewDialog({files, conflicts, onClose}: ReviewDialogProps) {
  const {editing, downloading, error} = useStore(files.state);
  return (
    <Modal wide title="Review project changes" onClose={() => !editing && onClose()}>
      <p className="modal-text">
        These changes overlap with edits in the shared project. Keep the current files or apply the incoming
        version.
      </p>
      {error && <ErrorLine>{error}</ErrorLine>}
      {conflicts.map(conflict => (
        <section key={conflict.id} className="repository-conflict" aria-label={conflict.path}>
          <code>{conflict.path}</code>
          <p>Incoming changes from {conflict.authorName}</p>
          <div className="repository-conflict-actions">
            {(["current", "incoming"] as const).map(side => (
              <TextButton
                key={side}
                disabled={downloading}
                onClick={() => files.downloadRepositoryFile(conflict.path, conflict[side])}
              >
                Download {side}
              </TextButton>
            ))}
            <div className="modal-actions">
              <Button disabled={editing} onClick={() => files.resolveRepositoryConflict(conflict, "current")}>
                Keep current
              </Button>
              <Button
                disabled={editing}
                onClick={() => files.resolveRepositoryConflict(conflict, "incoming")}
              >
                Use incoming
              </Button>
            </div>
          </div>
        </section>
      ))}
      {conflicts.length === 0 && <StatusLine kind="success">All changes have been reviewed.</StatusLine>}
    </Modal>
  );
}
