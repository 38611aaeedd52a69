import type {ComponentType} from "react";
import type {WindowsState} from "#shared/bridge/windows.ts";
import type {AccountSession, RoomSummary, SessionBundle} from "#shared/service/records.ts";
import type {RailMark} from "../lib/workspace/rail/rail-marks.ts";
import type {ImportNotice} from "./root-state.ts";

export interface RailProject {
  readonly id: string;
  readonly name: string;
  readonly lastOpenedAt: number;
}

/** The account's open projects on this device. */
export interface ProjectRailController {
  readonly items: readonly RailProject[];
  readonly marks: ReadonlyMap<string, RailMark | null>;
  readonly attention: readonly RailProject[];
  /** The account's stored rail has loaded. */
  readonly ready: boolean;
  /** Run and question counts of the account's own projects, when the service reports them. */
  readonly ownProjects?: readonly {
    readonly id: string;
    readonly activeRuns: number;
    readonly waitingQuestions: number;
  }[];
  readonly add: (project: {readonly id: string; readonly name: string}) => void;
  readonly remove: (projectId: string) => void;
  readonly move: (projectId: string, index: number) => void;
  /** Marks the project as viewed now, and optionally as opened. */
  readonly view: (projectId: string, opened?: boolean) => void;
  readonly refreshNames: (projects: readonly RoomSummary[]) => void;
  readonly seed: (projects: readonly RoomSummary[]) => void;
}

export interface ProjectRailInputs {
  readonly accountId?: string;
  /** Set once profile setup is complete. */
  readonly token?: string;
  readonly currentId: string | null;
  readonly recent: () => readonly RoomSummary[];
  readonly windows: WindowsState;
  readonly windowsLoaded: boolean;
}

/** The view model of one rail item. */
export interface ProjectRailEntry {
  readonly id: string;
  readonly name: string;
  readonly mark: RailMark | null;
  readonly current: boolean;
  readonly loading: boolean;
  readonly highlighted: boolean;
  readonly shortcut?: string;
  /** Open in another window. */
  readonly elsewhere: boolean;
}

export interface ProjectRailProps {
  readonly items: readonly ProjectRailEntry[];
  readonly switcherShortcut?: string;
  readonly autoFocusCurrent: boolean;
  readonly onSelect: (projectId: string, fromKeyboard: boolean) => void;
  readonly onRemove: (projectId: string) => void;
  readonly onMove: (projectId: string, index: number) => void;
  readonly onSwitcher: () => void;
  readonly onOpenInWindow?: (projectId: string) => void;
}

interface SidePanelProps {
  readonly account: AccountSession;
  readonly project: SessionBundle | null;
  readonly onJoinProject: (session: SessionBundle) => void;
}

export interface PartyPanelProps extends SidePanelProps {
  /** A party invitation's code, or "". */
  readonly invitation: string;
  readonly onInvitationHandled: () => void;
}

/** Uploads a checkout's local conversations to its project. */
export interface ConversationCopy {
  readonly start: (copy: {readonly roomId: string; readonly checkoutPath: string}) => void;
  readonly isCopying: (projectId: string) => boolean;
  readonly isCopied: (projectId: string) => boolean;
  /** The checkout whose conversations an earlier import left partly copied. */
  readonly unfinishedCheckout: (projectId: string) => string | null;
}

export interface ImportBannerProps {
  readonly roomId: string;
  readonly notice: ImportNotice;
  readonly onDismiss: () => void;
}

/** Slots that features fill in the root screen. */
export interface RootAreas {
  readonly useProjectRail: (inputs: ProjectRailInputs) => ProjectRailController;
  readonly ProjectRail: ComponentType<ProjectRailProps>;
  readonly HumanChatPanel: ComponentType<SidePanelProps>;
  readonly PartyPanel: ComponentType<PartyPanelProps>;
  readonly ImportBanner: ComponentType<ImportBannerProps>;
  /** `projectIds` is null until the account's projects have loaded. */
  readonly useConversationCopy: (
    account: AccountSession | null,
    projectIds: ReadonlySet<string> | null,
  ) => ConversationCopy;
  /** Disposes of per-account resources: the party connection. */
  readonly dropAccountWork: () => void;
}

const ignore = () => undefined;

export const EMPTY_RAIL: ProjectRailController = {
  items: [],
  marks: new Map(),
  attention: [],
  ready: false,
  add: ignore,
  remove: ignore,
  move: ignore,
  view: ignore,
  refreshNames: ignore,
  seed: ignore,
};

const NO_COPY: ConversationCopy = {
  start: ignore,
  isCopying: () => false,
  isCopied: () => false,
  unfinishedCheckout: () => null,
};

/** No-op defaults for every slot. */
export const NO_AREAS: RootAreas = {
  useProjectRail: () => EMPTY_RAIL,
  ProjectRail: () => null,
  HumanChatPanel: () => null,
  PartyPanel: () => null,
  ImportBanner: () => null,
  useConversationCopy: () => NO_COPY,
  dropAccountWork: ignore,
};
