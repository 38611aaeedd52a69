import type {ComponentType} from "react";
import type {AccountSession, SessionBundle} from "#shared/service/records.ts";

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

/** Slots that features fill in the root screen. */
export interface RootAreas {
  readonly HumanChatPanel: ComponentType<SidePanelProps>;
  readonly PartyPanel: ComponentType<PartyPanelProps>;
  /** Disposes of per-account resources: the party connection. */
  readonly dropAccountWork: () => void;
}

const ignore = () => undefined;

/** No-op defaults for every slot. */
export const NO_AREAS: RootAreas = {
  HumanChatPanel: () => null,
  PartyPanel: () => null,
  dropAccountWork: ignore,
};
