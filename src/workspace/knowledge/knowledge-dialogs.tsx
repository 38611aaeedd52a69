import {Button, ErrorLine, StatusLine, TextButton} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {useStore} from "#src/lib/state/use-store.ts";
import type {KnowledgePages} from "#src/lib/workspace/knowledge/knowledge-pages.ts";
import type {PageHistory} from "#src/lib/workspace/knowledge/knowledge-state.ts";
import {downloadKnowledgeDraft, revisionTitle, savedBy} from "#src/lib/workspace/knowledge/page-draft.ts";
import {DiscardDialog} from "../pane/draft-guard.tsx";
import {RevisionText} from "./revision-text.tsx";

/** The leave confirmation, or else the page history. */
export function KnowledgeDialogs({knowledge}: {knowledge: KnowledgePages}) {
  const {draft, history} = useStore(knowledge.state);
  const isLeaving = useStore(knowledge.leavePrompt.isOpen);
  if (!isLeaving || !draft) return history && <HistoryDialog knowledge={knowledge} history={history} />;
  return (
    <DiscardDialog
      title="Keep your knowledge draft?"
      discardLabel="Leave without saving"
      onDownload={() => downloadKnowledgeDraft(draft)}
      onAnswer={knowledge.leavePrompt.answer}
    >
      Your changes have not been confirmed as saved. Download a copy or keep editing before leaving this page.
    </DiscardDialog>
  );
}

function HistoryDialog({knowledge, history}: {knowledge: KnowledgePages; history: PageHistory}) {
  const {revisions, nextCursor, previewed, loading} = history;
  const {readOnly, error} = useStore(knowledge.state);
  const hasPendingSave = useStore(knowledge.unconfirmed, Boolean);
  return (
    <Modal wide title="Page history" onClose={knowledge.closeHistory}>
      {error && <ErrorLine>{error}</ErrorLine>}
      <div className="page-history">
        <div className="page-history-list">
          {revisions.map(entry => (
            <button
              key={entry.revision}
              type="button"
              aria-pressed={entry.revision === previewed?.revision}
              // Not `disabled`, which would drop the keyboard focus at every preview.
              aria-disabled={loading}
              onClick={() => !loading && knowledge.previewRevision(entry)}
            >
              <strong>{revisionTitle(entry)}</strong>
              <small>{savedBy(entry)}</small>
            </button>
          ))}
          {nextCursor !== null && (
            <TextButton disabled={loading} onClick={() => knowledge.loadPageHistory(nextCursor)}>
              Load older revisions
            </TextButton>
          )}
        </div>
        {previewed && <RevisionText revision={previewed} />}
      </div>
      <div className="page-history-footer">
        {loading && <StatusLine kind="busy">Loading history…</StatusLine>}
        {previewed && (
          <Button kind="primary" disabled={hasPendingSave || readOnly} onClick={knowledge.restoreRevision}>
            Restore revision {previewed.revision}
          </Button>
        )}
      </div>
    </Modal>
  );
}
