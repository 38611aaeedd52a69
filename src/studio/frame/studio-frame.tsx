import type {ReactNode} from "react";
import type {SessionBundle} from "#shared/service/records.ts";
import type {ProjectSwitcher} from "#src/lib/workspace/rail/switcher-menu.ts";
import {StudioDialogs} from "../dialogs/studio-dialogs.tsx";
import {Sidebar} from "../sidebar/sidebar.tsx";
import {ApprovalAnnouncement} from "./approval-announcement.tsx";
import {MobileTabs} from "./mobile-tabs.tsx";
import {RoomBanners} from "./room-banners.tsx";
import {RoomHeader} from "./room-header.tsx";
import {StudioLayout} from "./studio-layout.tsx";
import {
  useBreakpoints,
  useInitialFocus,
  useProjectRename,
  useSharedEditsProtection,
  useSharedPresence,
  useShortcuts,
} from "./use-studio-effects.ts";
import "#src/kit/panes/pane-chrome.css";

export interface StudioFrameProps {
  readonly session: SessionBundle;
  /** Returns to the project list. */
  readonly onLeave: () => void;
  readonly onAccount: () => void;
  /** Called when any member renames the project. */
  readonly onRenamed: (name: string) => void;
  /** A notice below the header. */
  readonly banner?: ReactNode;
  readonly rail?: ReactNode;
  /** The rail has the focus, so the composer must not take it. */
  readonly railFocused?: boolean;
  /** How many other projects need the user. */
  readonly attention?: number;
  readonly switcher?: ProjectSwitcher;
}

/** Composes the Studio's regions. Each subscribes to what it shows; nothing here follows the room's messages. */
export function StudioFrame(props: StudioFrameProps) {
  const {session, onLeave, onAccount, banner, rail, switcher, railFocused = false, attention = 0} = props;
  useBreakpoints();
  useShortcuts(switcher?.onRefresh);
  useInitialFocus(railFocused);
  useSharedPresence();
  useSharedEditsProtection();
  useProjectRename(session.room.name, props.onRenamed);

  return (
    <>
      <StudioLayout
        hasRail={Boolean(rail)}
        sidebar={<Sidebar rail={rail} onLeave={onLeave} onAccount={onAccount} />}
        header={
          <>
            <RoomHeader attention={attention} />
            {banner}
            <RoomBanners />
          </>
        }
        tabs={<MobileTabs onLeave={onLeave} />}
      />
      <ApprovalAnnouncement />
      <StudioDialogs
        inviteCode={session.inviteCode}
        switcher={switcher}
        onLeave={onLeave}
        onAccount={onAccount}
      />
    </>
  );
}
