import {House, MessageSquare, PanelRight, UserPlus} from "lucide-react";
import {useStudio, useStudioState} from "../studio-context.ts";

/** The narrow layout's bottom navigation. */
export function MobileTabs({onLeave}: {readonly onLeave: () => void}) {
  const {showChat, openBrowserPane, openDialog} = useStudio();
  const pane = useStudioState(state => state.mobilePane);
  const tabs = [
    {label: "Chat", Icon: MessageSquare, pressed: pane === "chat", onClick: showChat},
    {label: "Browser", Icon: PanelRight, pressed: pane === "work", onClick: openBrowserPane},
    {label: "Invite", Icon: UserPlus, onClick: () => openDialog({kind: "invite"})},
    {label: "Projects", Icon: House, onClick: onLeave},
  ];
  return (
    <nav className="mobile-tabs" aria-label="Workspace navigation">
      {tabs.map(({label, Icon, pressed, onClick}) => (
        <button key={label} type="button" aria-pressed={pressed} onClick={onClick}>
          <Icon size={16} aria-hidden="true" />
          {label}
        </button>
      ))}
    </nav>
  );
}
