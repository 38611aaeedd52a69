import {BookOpen} from "lucide-react";
import {useEffect, useState} from "react";
import {EmptyNote, IconButton, Notice, StatusLine, TextButton} from "#src/kit/controls.tsx";
import {Modal} from "#src/kit/dialogs/modal.tsx";
import {useResource} from "#src/lib/state/use-resource.ts";
import {
  describeKnowledgeActivity,
  fetchKnowledgeActivity,
  type KnowledgeActivity,
  type KnowledgeActivityEvent,
  knowledgeEventLabel,
} from "#src/lib/workspace/knowledge/knowledge-activity.ts";
import "./knowledge-activity.css";

const POLL_MS = 5000;
const TIMEOUT_MS = 10_000;

export interface KnowledgeActivityProps {
  readonly roomId: string;
  /** The reply's message id. */
  readonly runId: string;
  readonly token: string;
  /** The run is still going. */
  readonly live: boolean;
}

/** Opens the record of what a reply's agent read from and wrote to the knowledge pages. */
export function KnowledgeActivityButton(props: KnowledgeActivityProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <>
      <IconButton label="Knowledge activity" aria-haspopup="dialog" onClick={() => setOpen(true)}>
        <BookOpen size={14} />
      </IconButton>
      {isOpen && (
        <Modal title="Knowledge activity" onClose={() => setOpen(false)}>
          <KnowledgeActivityPanel {...props} />
        </Modal>
      )}
    </>
  );
}

function KnowledgeActivityPanel({roomId, runId, token, live}: KnowledgeActivityProps) {
  const [attempt, setAttempt] = useState(0);
  const {data, error, loading, reload} = useResource(
    [roomId, runId, token, attempt],
    signal => fetchKnowledgeActivity({roomId, runId, token}, signal),
    {interval: live ? POLL_MS : null, timeoutMs: TIMEOUT_MS},
  );
  // The final record loads when the run ends; the last polled one stays on screen meanwhile.
  useEffect(() => (live ? () => void reload() : undefined), [live, reload]);
  return (
    <div className="knowledge-activity">
      <p>
        Recorded tool activity for this reply. Retrieval does not establish that the agent understood or
        followed a page.
      </p>
      {error ? (
        <Notice kind="error" action={<TextButton onClick={() => setAttempt(attempt + 1)}>Retry</TextButton>}>
          Could not load knowledge activity. Access may have changed or the service may be unavailable.
        </Notice>
      ) : loading ? (
        <StatusLine kind="busy">Loading knowledge activity…</StatusLine>
      ) : data ? (
        <ActivityRecord activity={data} live={live} />
      ) : (
        <p role="status">Knowledge activity was not recorded for this run.</p>
      )}
      {live && <p>Updates while this run is active.</p>}
    </div>
  );
}

function ActivityRecord({activity, live}: {activity: KnowledgeActivity; live: boolean}) {
  const {events, dropped} = activity;
  return (
    <>
      <p role="status">{describeKnowledgeActivity(activity)}</p>
      {events.length === 0 ? (
        <EmptyNote>No knowledge operations have been recorded{live && " yet"}.</EmptyNote>
      ) : (
        <ol>
          {events.map((event, index) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: the record is append-only
            <Receipt key={index} event={event} />
          ))}
        </ol>
      )}
      {dropped > 0 && (
        <p>
          Partial record: {dropped} additional operations omitted by the trace limit. Counts above cover the
          displayed receipts.
        </p>
      )}
    </>
  );
}

function Receipt({event}: {event: KnowledgeActivityEvent}) {
  const omitted = (event.count ?? 0) - event.pages.length;
  return (
    <li>
      <div>
        <strong>{knowledgeEventLabel(event)}</strong> <small>{(event.at / 1000).toFixed(1)}s</small>
      </div>
      {event.pages.map(({id, revision}) => (
        <div key={`${id}@${revision}`}>
          <code>{id}</code> <small>Revision {revision}</small>
        </div>
      ))}
      {omitted > 0 && <small>{omitted} additional result references omitted.</small>}
    </li>
  );
}
