import type {ComponentType} from "react";
import type {AccountSession, SessionBundle} from "#shared/service/records.ts";
import type {ImportNotice} from "./root-state.ts";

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

const NO_COPY: ConversationCopy = {
  start: ignore,
  isCopying: () => false,
  isCopied: () => false,
  unfinishedCheckout: () => null,
};

/** No-op defaults for every slot. */
export const NO_AREAS: RootAreas = {
  HumanChatPanel: () => null,
  PartyPanel: () => null,
  ImportBanner: () => null,
  useConversationCopy: () => NO_COPY,
  dropAccountWork: ignore,
};
