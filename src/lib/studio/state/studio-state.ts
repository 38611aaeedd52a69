import {isFiniteNumber} from "#shared/service/fields.ts";
import type {Member, Room, SessionBundle} from "#shared/service/records.ts";
import {linksToKnowledge} from "#src/lib/app/windows/window-address.ts";
import {clamp} from "#src/lib/clamp.ts";
import {stored} from "#src/lib/storage/preferences.ts";
import {keptPageDrafts} from "#src/lib/workspace/knowledge/knowledge-pages.ts";
import type {WorkspacePreferences} from "#src/lib/workspace/preferences/workspace-preferences.ts";
import type {SharedFiles} from "../room/room-document.ts";
import {initialThreadId} from "../sessions/session-order.ts";
import type {StudioNotice} from "./notices.ts";

/** Below this width the conversation and the browser pane are shown one at a time. */
export const NARROW_LAYOUT_QUERY = "(width < 1100px)";

/** The stored widths: the sidebar's in pixels, the conversation's in percent of both working panes. */
export const PANE_WIDTHS = {
  sidebarWidth: {preference: "sidebar-width", initial: 240, min: 180, max: 380},
  chatWidth: {preference: "chat-width", initial: 58, min: 20, max: 80},
};

export type WorkspaceView = "preview" | "code";
type MobilePane = "chat" | "work";

export type StudioDialog =
  | {readonly kind: "search"; readonly scope: "all" | "projects"}
  | {readonly kind: "rename-thread"; readonly threadId: string}
  | {readonly kind: "settings" | "file" | "invite"};

/** Everything about an open project that is local to this window. None of it changes on a key press or a delta. */
export interface StudioState {
  readonly member: Member;
  /** Local conversations are being copied into this project. */
  readonly conversationsCopying: boolean;
  /** Such a copy has finished in this window. */
  readonly conversationsCopied: boolean;

  /** The selected session, or "". The room may not list it (yet, or any more). */
  readonly threadId: string;
  /** Switch to the newest session as copied conversations arrive, until the user interacts. */
  readonly followNewest: boolean;
  readonly creatingSession: boolean;
  /** Shown above the composer, oldest first. */
  readonly notices: readonly StudioNotice[];

  readonly narrow: boolean;
  readonly mobilePane: MobilePane;
  readonly mobileSidebarOpen: boolean;
  readonly sidebarShown: boolean;
  readonly sidebarWidth: number;
  readonly chatWidth: number;
  /** The sidebar's Files section. */
  readonly filesVisible: boolean;
  /** The browser pane. */
  readonly projectOpen: boolean;
  readonly view: WorkspaceView;
  /** The last chosen file, which may no longer exist: see `currentFilePath`. */
  readonly filePath: string;
  readonly knowledgeOpen: boolean;
  /** Once opened, the knowledge panel stays mounted and keeps its edits. */
  readonly knowledgeMounted: boolean;
  /** Each increment asks the repository's file browser for its new-file form. */
  readonly createFileRequest: number;
  readonly followedMemberId: string | null;

  readonly dialog: StudioDialog | null;
  readonly activityOpen: boolean;
  /** The file conflict under review. */
  readonly conflictId: string | null;
}

function storedWidth(width: keyof typeof PANE_WIDTHS): number {
  const {preference, initial, min, max} = PANE_WIDTHS[width];
  const value = stored(preference);
  return isFiniteNumber(value) ? clamp(value, min, max) : initial;
}

export function initialStudioState({room, member}: SessionBundle, saved: WorkspacePreferences): StudioState {
  const restored = room.threads.find(({id}) => id === saved.threadId);
  const isLinkedToKnowledge = linksToKnowledge(room.id);
  const knowledgeOpen = isLinkedToKnowledge || Boolean(saved.knowledgeOpen && saved.projectOpen);
  const savedMobilePane = saved.projectOpen ? (saved.mobilePane ?? "work") : "chat";
  return {
    member,
    conversationsCopying: false,
    conversationsCopied: false,
    threadId: restored?.id ?? initialThreadId(room.threads, room.messages),
    followNewest: !restored,
    creatingSession: false,
    notices: [],
    narrow: matchMedia(NARROW_LAYOUT_QUERY).matches,
    mobilePane: knowledgeOpen ? "work" : savedMobilePane,
    mobileSidebarOpen: false,
    sidebarShown: saved.sidebar ?? true,
    sidebarWidth: storedWidth("sidebarWidth"),
    chatWidth: storedWidth("chatWidth"),
    filesVisible: saved.filesVisible ?? false,
    projectOpen: knowledgeOpen || (saved.projectOpen ?? false),
    view: room.projectRepository ? "code" : (saved.pane ?? "preview"),
    filePath: saved.filePath ?? "index.html",
    knowledgeOpen,
    // A kept draft needs its panel, which asks before the user leaves it behind.
    knowledgeMounted: knowledgeOpen || keptPageDrafts.get(room.id) !== undefined,
    createFileRequest: 0,
    followedMemberId: null,
    dialog: null,
    activityOpen: false,
    conflictId: null,
  };
}

export const isConversationVisible = ({narrow, mobilePane}: StudioState): boolean =>
  !narrow || mobilePane === "chat";

export const isWorkspaceVisible = ({projectOpen, narrow, mobilePane}: StudioState): boolean =>
  projectOpen && (!narrow || mobilePane === "work");

/** The browser pane is on screen, and the knowledge panel does not cover its files. */
export const isWorkSurfaceVisible = (state: StudioState): boolean =>
  isWorkspaceVisible(state) && !state.knowledgeOpen;

export const sortedFilePaths = (files: SharedFiles): string[] => Object.keys(files).sort();

/** The chosen file, or the first shared file if it does not exist. Repository files are not in the shared document. */
export function currentFilePath(
  filePath: string,
  files: SharedFiles,
  repository: Room["projectRepository"],
): string {
  return repository || Object.hasOwn(files, filePath) ? filePath : (sortedFilePaths(files)[0] ?? "");
}
