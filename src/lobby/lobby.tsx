import {ArrowRight, Lock, RefreshCw} from "lucide-react";
import {useEffect, useEffectEvent, useState} from "react";
import type {AccountSession, RoomSummary, SessionBundle} from "#shared/service/records.ts";
import {AccountButton} from "../account/account-button.tsx";
import {EmptyState, ErrorLine, IconButton} from "../kit/controls.tsx";
import {openProject} from "../lib/app/projects/open-project.ts";
import {OPEN_SWITCHER_EVENT} from "../lib/app/projects/switcher-menu.ts";
import {windowClaims} from "../lib/app/windows/window-claims.ts";
import {CubeCreature, ProjectBadge, QuietCube, WelcomeCube} from "../people/emblems/emblem-variants.tsx";
import {StartPanel} from "./start-panel.tsx";
import {type ProjectList, useProjectList} from "./use-project-list.ts";
import "./lobby.css";

export interface LobbyProps {
  readonly account: AccountSession;
  /** The pending project invitation, or "". */
  readonly invite: string;
  readonly setInvite: (code: string) => void;
  readonly onJoin: (session: SessionBundle) => void;
  /** Told the ids of the account's projects, or null until the service has answered. */
  readonly onRecentRooms: (projectIds: ReadonlySet<string> | null) => void;
  readonly onAccount: () => void;
}

/** The account's projects, and the ways to a new one. */
export default function Lobby({account, invite, setInvite, onJoin, onRecentRooms, onAccount}: LobbyProps) {
  const {user, token} = account;
  const list = useProjectList(token);
  const [openingId, setOpeningId] = useState<string | null>(null);
  const [error, setError] = useState("");

  const report = useEffectEvent(onRecentRooms);
  const ids = list.isLoaded ? JSON.stringify(list.projects.map(({id}) => id)) : null;
  useEffect(() => report(ids === null ? null : new Set(JSON.parse(ids))), [ids]);

  useEffect(() => {
    const focusList = () => document.querySelector<HTMLElement>(".project-row:enabled")?.focus();
    window.addEventListener(OPEN_SWITCHER_EVENT, focusList);
    return () => window.removeEventListener(OPEN_SWITCHER_EVENT, focusList);
  }, []);

  const open = async ({id}: RoomSummary) => {
    if (windowClaims.showIfHeld(id)) return;
    setOpeningId(id);
    setError("");
    try {
      onJoin(await openProject(id, {token}));
    } catch (failure) {
      setError(`Could not reopen this project. ${failure instanceof Error ? failure.message : ""}`);
    }
    setOpeningId(null);
  };

  return (
    <main className="lobby">
      <header className="lobby-header">
        <div>
          <h1>Your projects</h1>
          <p>Open a shared project, or start something new.</p>
        </div>
        <AccountButton person={user} onClick={onAccount} />
      </header>
      <div className="lobby-columns">
        <section aria-label="Your shared projects" aria-busy={list.isLoading}>
          <header>
            <h2>Recent projects</h2>
            <span>{countText(list)}</span>
            <IconButton label="Refresh projects" disabled={list.isLoading} onClick={list.refresh}>
              <RefreshCw size={16} />
            </IconButton>
          </header>
          {(list.error || error) && (
            <ErrorLine onRetry={error ? undefined : list.refresh}>{error || list.error}</ErrorLine>
          )}
          {list.projects.length ? (
            <ul aria-label="Recent projects">
              {list.projects.map(project => (
                <li key={project.id}>
                  <ProjectRow
                    project={project}
                    isOpening={project.id === openingId}
                    disabled={openingId !== null}
                    onOpen={() => open(project)}
                  />
                </li>
              ))}
            </ul>
          ) : (
            <NoProjects list={list} userId={user.id} />
          )}
        </section>
        <StartPanel account={account} invite={invite} setInvite={setInvite} onJoin={onJoin} />
      </div>
    </main>
  );
}

function countText({projects, isLoaded, isLoading}: ProjectList): string {
  const {length} = projects;
  if (length || isLoaded) return length === 1 ? "1 project" : `${length} projects`;
  return isLoading ? "Loading…" : "Not loaded";
}

const shortDate = new Intl.DateTimeFormat(undefined, {month: "short", day: "numeric"});

interface ProjectRowProps {
  readonly project: RoomSummary;
  readonly isOpening: boolean;
  readonly disabled: boolean;
  readonly onOpen: () => void;
}

function ProjectRow({project, isOpening, disabled, onOpen}: ProjectRowProps) {
  const updated = Date.parse(project.updatedAt ?? "");
  return (
    <button type="button" className="project-row" disabled={disabled} aria-busy={isOpening} onClick={onOpen}>
      <ProjectBadge projectId={project.id} size={56} motion="calm" />
      <span>
        <strong>
          <span>{project.name || "Untitled project"}</span>
          {project.private && <Lock size={13} aria-label="Private project" />}
        </strong>
        <span>
          {project.role === "owner" ? "Your project" : "Shared with you"}
          {Number.isFinite(updated) && ` · ${shortDate.format(updated)}`}
        </span>
      </span>
      {isOpening ? <CubeCreature seed={project.id} size={22} /> : <ArrowRight size={18} aria-hidden="true" />}
    </button>
  );
}

function NoProjects({list, userId}: {readonly list: ProjectList; readonly userId: string}) {
  if (list.isLoading)
    return (
      <EmptyState emblem={<CubeCreature seed={userId} />} title="Loading your projects…">
        Checking your shared projects.
      </EmptyState>
    );
  if (list.error)
    return (
      <EmptyState
        emblem={<QuietCube seed={`account:${userId}`} size={64} />}
        title="Your projects are unavailable for now"
      >
        Try refreshing when your connection returns.
      </EmptyState>
    );
  return (
    <EmptyState emblem={<WelcomeCube seed={`account:${userId}`} />} title="Your first project starts here">
      Create a project for your idea, or use an invitation to join your friends.
    </EmptyState>
  );
}
