import {useId, useState} from "react";
import {isLive} from "#shared/service/records.ts";
import {EmptyNote, StatusLine} from "#src/kit/controls.tsx";
import {StreamingMarkdown} from "#src/kit/markdown/streaming-markdown.tsx";
import {SegmentedControl} from "#src/kit/segmented-control.tsx";
import type {PartyProjectView, WatchedMessage} from "#src/lib/people/party/party-records.ts";
import {runWorkingLabel} from "#src/lib/studio/agents/subagent-tree.ts";
import {Avatar} from "../avatar.tsx";
import {BackButton} from "./back-button.tsx";
import "./party-project-viewer.css";

export interface PartyProjectViewerProps {
  readonly view: PartyProjectView;
  readonly onBack: () => void;
}

/** A friend's project, live and read-only. Key it by project. */
export function PartyProjectViewer({view, onBack}: PartyProjectViewerProps) {
  const paths = Object.keys(view.files);
  const [tab, setTab] = useState<"sessions" | "files">("sessions");
  const [threadId, setThreadId] = useState(view.threads[0]?.id);
  const [path, setPath] = useState(paths[0]);
  const panelId = useId();

  return (
    <div className="party-viewer">
      <BackButton onClick={onBack}>Back to your party</BackButton>
      <div className="people-row">
        <Avatar member={view.owner} small />
        <div className="people-row-text">
          <h3 title={view.name}>{view.name}</h3>
          <small>{view.owner.name}’s project</small>
        </div>
        <span className="tag">Live view · read-only</span>
      </div>
      <p className="hint">
        Your own project stays open. Your friend can invite you when you want to build together.
      </p>
      <SegmentedControl
        kind="tabs"
        label="Project view"
        value={tab}
        onChange={setTab}
        options={[
          {value: "sessions", label: "Sessions", controls: panelId},
          {value: "files", label: `Files ${paths.length}`, controls: panelId},
        ]}
      />
      <div
        id={panelId}
        className="party-viewer-tab"
        role="tabpanel"
        aria-label={tab === "sessions" ? "Read-only sessions" : "Read-only project files"}
      >
        {tab === "sessions" ? (
          <Sessions view={view} chosen={threadId} onChoose={setThreadId} />
        ) : (
          <Files view={view} chosen={path} onChoose={setPath} />
        )}
      </div>
    </div>
  );
}

interface TabProps {
  readonly view: PartyProjectView;
  /** Falls back to the first entry if it no longer exists. */
  readonly chosen: string | undefined;
  readonly onChoose: (id: string) => void;
}

function Sessions({view: {threads, messages, activeRuns}, chosen, onChoose}: TabProps) {
  const thread = threads.find(({id}) => id === chosen) ?? threads[0];
  const shown = messages.filter(message => message.threadId === thread?.id);
  return (
    <>
      {threads.length > 1 && (
        <label className="party-chooser">
          <span>Session</span>
          <select value={thread?.id} onChange={event => onChoose(event.target.value)}>
            {threads.map(({id, title}) => (
              <option key={id} value={id}>
                {title}
              </option>
            ))}
          </select>
        </label>
      )}
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <div key={thread?.id} className="party-messages" tabIndex={0}>
        <div>
          {shown.map(message => (
            <Message key={message.id} message={message} />
          ))}
          {shown.length === 0 && (
            <p className="party-text">This session is just getting started. New messages will appear here.</p>
          )}
        </div>
      </div>
      {activeRuns.length > 0 && (
        <StatusLine kind="busy">
          {activeRuns.length === 1 ? "An agent is building" : `${activeRuns.length} agents are building`}…
        </StatusLine>
      )}
    </>
  );
}

function Message({message}: {readonly message: WatchedMessage}) {
  const {role, authorName, status, content} = message;
  const streaming = isLive(message);
  return (
    <article className="party-message" data-role={role}>
      <p>
        <strong>{role === "assistant" ? "AI" : authorName}</strong>
        {streaming && <span className="hint">{runWorkingLabel(message)}</span>}
      </p>
      <StreamingMarkdown passive streaming={streaming}>
        {content || (status === "queued" ? "Waiting to start…" : "Working…")}
      </StreamingMarkdown>
    </article>
  );
}

function Files({view: {files}, chosen, onChoose}: TabProps) {
  const paths = Object.keys(files);
  const path = paths.find(candidate => candidate === chosen) ?? paths[0];
  if (path === undefined)
    return <EmptyNote>No files yet. They’ll appear here as your friend builds.</EmptyNote>;
  return (
    <>
      <label className="party-chooser">
        <span>Project file</span>
        <select value={path} onChange={event => onChoose(event.target.value)}>
          {paths.toSorted().map(option => (
            <option key={option} value={option}>
              {option}
            </option>
          ))}
        </select>
      </label>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: the keyboard must be able to scroll it */}
      <section key={path} className="party-file" aria-label={`Read-only contents of ${path}`} tabIndex={0}>
        <pre>{files[path]}</pre>
      </section>
    </>
  );
}
