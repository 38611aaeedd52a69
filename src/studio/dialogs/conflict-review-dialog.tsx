import type {FileConflict} from "#shared/service/records.ts";
import {Button, ErrorLine} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {apiPath} from "#src/lib/service/api.ts";
import {useAction} from "#src/lib/service/use-action.ts";
import {useRoom} from "#src/lib/studio/room/room-context.ts";
import {useStudio, useStudioState} from "../studio-context.ts";

type Resolution = "keep-current" | "use-incoming";

/** Follows the room's copy of the conflict under review, so it closes when another member resolves it. */
export function ConflictReviewDialog() {
  const conflictId = useStudioState(state => state.conflictId);
  const conflict = useRoom(room => room.conflicts.find(({id}) => id === conflictId));
  return conflict ? <Review key={conflict.id} conflict={conflict} /> : null;
}

function Review({conflict}: {readonly conflict: FileConflict}) {
  const {state, roomRequest} = useStudio();
  const close = () => state.patch({conflictId: null});
  const resolve = useAction(
    (resolution: Resolution) => roomRequest(apiPath`/conflicts/${conflict.id}`, {resolution}),
    {onSuccess: close},
  );
  return (
    <Modal title="Review conflicting changes" wide onClose={close}>
      <div className="modal-text">
        <p>
          {conflict.authorName}’s agent changed <code>{conflict.path}</code> while it was being edited. Both
          versions are safe. Choose what belongs in the shared project.
        </p>
      </div>
      <div className="conflict-versions">
        <Version title="Current shared file" text={conflict.current} />
        <Version title="Incoming agent version" text={conflict.incoming} />
      </div>
      {resolve.error && <ErrorLine>{resolve.error}</ErrorLine>}
      <div className="modal-actions">
        <Button disabled={resolve.pending} onClick={() => resolve.run("keep-current")}>
          Keep current
        </Button>
        <Button kind="primary" disabled={resolve.pending} onClick={() => resolve.run("use-incoming")}>
          Use incoming version
        </Button>
      </div>
    </Modal>
  );
}

function Version({title, text}: {readonly title: string; readonly text: string | null}) {
  return (
    <section aria-label={title}>
      <h3>{title}</h3>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a scroll container must be reachable by keyboard */}
      <pre tabIndex={0}>{text ?? "(File deleted)"}</pre>
    </section>
  );
}
