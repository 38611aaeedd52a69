import {ArrowLeft} from "lucide-react";
import {type ReactNode, useEffect, useEffectEvent, useLayoutEffect, useMemo, useState} from "react";
import type {Member, SessionBundle} from "#shared/service/records.ts";
import {AccountButton} from "../account/account-button.tsx";
import {IconButton, Notice, StatusLine} from "../kit/controls.tsx";
import {protectSharedEdits} from "../lib/app/leaving/shared-edits.ts";
import type {SwitcherProject} from "../lib/app/projects/switcher-menu.ts";
import {useLatest} from "../lib/state/use-latest.ts";
import {useStore} from "../lib/state/use-store.ts";
import {RoomContext, useConnectionStatus} from "../lib/studio/room/room-context.ts";
import {useRoomConnection} from "../lib/studio/room/use-room-connection.ts";
import {createStudioController} from "../lib/studio/state/studio-controller.ts";
import {Avatar} from "../people/avatar.tsx";
import {ProjectBadge} from "../people/emblems/emblem-variants.tsx";
import {ComposerProvider} from "./composer/composer-context.tsx";
import {ChatPane} from "./frame/chat-pane.tsx";
import {ProjectSwitcher} from "./project-switcher.tsx";
import {StudioContext, useShownThread, useStudio} from "./studio-context.ts";
import "./studio.css";

export interface StudioProps {
  readonly accountId: string;
  readonly session: SessionBundle;
  readonly onLeave: () => void;
  readonly onAccount: () => void;
  /** A notice below the header. */
  readonly banner?: ReactNode;
  /** Local conversations are being copied into this project. */
  readonly conversationsCopying?: boolean;
  readonly conversationsCopied?: boolean;
  readonly rail?: ReactNode;
  readonly railFocused?: boolean;
  /** How many other projects need the user. */
  readonly attention?: number;
  readonly onMessageSent: () => void;
  /** Somebody gave the project another name. */
  readonly onRenamed: (name: string) => void;
  readonly switcher?: {
    readonly projects: readonly SwitcherProject[];
    readonly onOpen: (projectId: string) => void;
    readonly onRefresh: () => void;
    readonly onOpenInWindow?: (projectId: string) => void;
  };
}

/** The screen of an open project. */
export default function Studio(props: StudioProps) {
  const {accountId, session, conversationsCopying = false, conversationsCopied = false} = props;
  const connection = useRoomConnection(session);
  const latest = useLatest(props);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the session only seeds the state
  const studio = useMemo(
    () =>
      createStudioController({
        accountId,
        session,
        connection,
        onMessageSent: () => latest.current.onMessageSent(),
      }),
    [accountId, connection],
  );

  const {member} = session;
  useLayoutEffect(
    () => studio.state.patch({member, conversationsCopying, conversationsCopied}),
    [studio, member, conversationsCopying, conversationsCopied],
  );

  return (
    <RoomContext value={connection}>
      <StudioContext value={studio}>
        <ComposerProvider>
          <StudioFrame {...props} />
        </ComposerProvider>
      </StudioContext>
    </RoomContext>
  );
}

function StudioFrame(props: StudioProps) {
  const {session, onLeave, onAccount, onRenamed, banner, rail, switcher} = props;
  const {connection, selectSession} = useStudio();
  const room = useStore(connection.room);
  const status = useStore(connection.status);
  const {provider, documentConnected} = status;
  const {member} = session;
  const members = status.members.length ? status.members : [member];
  const threads = room.threads.filter(thread => !thread.archivedAt);
  const thread = useShownThread();

  const rename = useEffectEvent((name: string) => {
    if (name !== session.room.name) onRenamed(name);
  });
  useEffect(() => rename(room.name), [room.name]);

  const [warning, setWarning] = useState("");
  useEffect(() => (provider ? protectSharedEdits(provider, setWarning) : undefined), [provider]);
  useEffect(() => {
    if (documentConnected) setWarning("");
  }, [documentConnected]);

  return (
    <main className="studio">
      {rail}
      <header className="studio-header">
        <IconButton label="Back to your projects" onClick={onLeave}>
          <ArrowLeft size={18} />
        </IconButton>
        <ProjectBadge projectId={room.id} />
        <h1>{room.name || "Untitled project"}</h1>
        {switcher && <ProjectSwitcher {...switcher} />}
        <RoomContext value={connection}>
          <ConnectionState />
        </RoomContext>
        <AccountButton person={member} compact onClick={onAccount} />
      </header>
      {banner}
      {status.connectionError && <Notice banner>{status.connectionError}</Notice>}
      {warning && (
        <Notice banner kind="warning" role="alert">
          {warning}
        </Notice>
      )}
      <div className="studio-panes">
        <nav aria-label="Sessions">
          <h2>Sessions</h2>
          <ul>
            {threads.map(({id, title}) => (
              <li key={id}>
                <button
                  type="button"
                  aria-current={id === thread?.id ? "page" : undefined}
                  onClick={() => selectSession(id)}
                >
                  {title || "New session"}
                </button>
              </li>
            ))}
          </ul>
          {!threads.length && <p>No active sessions.</p>}
          <People members={members} />
        </nav>
        <ChatPane />
      </div>
    </main>
  );
}

function ConnectionState() {
  const {connected, documentConnected, connectionError} = useConnectionStatus();
  if (connected && documentConnected)
    return (
      <p className="live" role="status">
        Live
      </p>
    );
  // Why the project is out of reach stands in a line of its own.
  if (!connected && connectionError) return <StatusLine>Offline</StatusLine>;
  return <StatusLine kind="busy">Connecting…</StatusLine>;
}

function People({members}: {readonly members: readonly Member[]}) {
  return (
    <>
      <h2>People</h2>
      <ul aria-label="People" className="people">
        {members.map(member => (
          <li key={member.id}>
            <Avatar member={member} small />
            <span>{member.name}</span>
          </li>
        ))}
      </ul>
    </>
  );
}
