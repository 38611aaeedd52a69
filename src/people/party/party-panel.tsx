import {Check, Users} from "lucide-react";
import {useEffect, useRef, useState} from "react";
import {classNames} from "#src/kit/class-names.ts";
import {CountBadge, Notice, Spinner, StatusLine, TextButton, VisuallyHidden} from "#src/kit/controls.tsx";
import {SidePanel} from "#src/kit/panes/side-panel.tsx";
import {shieldOnChange} from "#src/kit/press-shield.ts";
import {eventDetail} from "#src/lib/event-detail.ts";
import {isPartyInvitation} from "#src/lib/people/invitations/invitation-codes.ts";
import {announcePanelOpen, PANEL_OPEN_EVENT} from "#src/lib/people/panel-events.ts";
import {createPartyController, type PartyController} from "#src/lib/people/party/party-controller.ts";
import {useEventListener} from "#src/lib/state/use-event-listener.ts";
import {useLatest} from "#src/lib/state/use-latest.ts";
import {useStore} from "#src/lib/state/use-store.ts";
import {countText} from "#src/lib/text/text-limits.ts";
import {focusPanelToggle, PanelToggle, type PeoplePanelProps} from "../panel-toggle.tsx";
import {BackButton} from "./back-button.tsx";
import {AcceptView, InviteView} from "./party-invitations.tsx";
import {PeopleView} from "./party-people.tsx";
import {PartyProjectViewer} from "./party-project-viewer.tsx";
import "#src/kit/panes/pane-chrome.css";
import "./party-panel.css";

const PANEL_ID = "your-party";

export interface PartyPanelProps extends PeoplePanelProps {
  /** The code of a pending party invitation, or "". */
  readonly invitation: string;
  readonly onInvitationHandled: () => void;
}

function usePartyController(props: PartyPanelProps): PartyController {
  const {account, project, invitation} = props;
  const projectId = project?.room.id ?? null;
  const latest = useLatest(props);
  const [party] = useState(() =>
    createPartyController({
      onJoinProject: session => latest.current.onJoinProject(session),
      onLeaveInvitation: () => latest.current.invitation && latest.current.onInvitationHandled(),
    }),
  );
  useEffect(() => party.setProject(projectId), [party, projectId]);
  useEffect(() => party.connect(account.token), [party, account.token]);
  useEffect(
    () => (isPartyInvitation(invitation) ? party.openInvitation(invitation) : undefined),
    [party, invitation],
  );
  return party;
}

function subtitleOf(live: boolean, onlineCount: number): string {
  if (!live) return "Reconnecting to your party…";
  return onlineCount > 0 ? `${countText(onlineCount, "friend")} here` : "Build in good company";
}

/** "Your party": friends, their projects, and party invitations. */
export function PartyPanel(props: PartyPanelProps) {
  const party = usePartyController(props);
  const {open, view, live, error, success, partyState, watchId, watchView} = useStore(party.store);
  const toggle = useRef<HTMLButtonElement>(null);
  const panel = useRef<HTMLElement>(null);
  const onlineCount = partyState.friends.filter(friend => friend.online).length;
  const offerCount = partyState.offers.length;

  useEffect(() => {
    if (open) announcePanelOpen("party");
  }, [open]);
  useEventListener(window, PANEL_OPEN_EVENT, event => {
    if (open && eventDetail(event) === "human-chat") party.close();
  });

  // The panel is far from its toggle in the tab order, and switching views removes the focused button.
  const screen = open && (watchId ?? view);
  useEffect(() => {
    if (screen && [document.body, toggle.current].some(element => element === document.activeElement))
      panel.current?.focus({preventScroll: true});
  }, [screen]);

  const close = () => {
    party.close();
    requestAnimationFrame(() => focusPanelToggle(toggle.current));
  };

  const content = () => {
    if (watchView)
      return <PartyProjectViewer key={watchView.id} view={watchView} onBack={party.stopWatching} />;
    if (watchId)
      return (
        <>
          <BackButton onClick={party.stopWatching}>Back to party</BackButton>
          <StatusLine kind="busy">Opening a live, read-only view…</StatusLine>
        </>
      );
    if (view === "accept") return <AcceptView party={party} />;
    if (view === "invite") return <InviteView party={party} />;
    return <PeopleView party={party} project={props.project} />;
  };

  return (
    <>
      <PanelToggle
        ref={toggle}
        className="party-toggle"
        panelId={PANEL_ID}
        open={open}
        icon={<Users size={15} />}
        label="Your party"
        onClick={open ? close : () => party.store.patch({open: true})}
      >
        <CountBadge count={offerCount} />
        {offerCount > 0 && <VisuallyHidden>{offerCount}</VisuallyHidden>}
        {offerCount === 0 && onlineCount > 0 && (
          <i className="status-dot" title={`${onlineCount} friends online`} />
        )}
      </PanelToggle>
      {open && (
        <SidePanel
          ref={panel}
          id={PANEL_ID}
          className={classNames("party-panel", watchId && "watching")}
          label="Your party"
          title="Your party"
          subtitle={subtitleOf(live, onlineCount)}
          closeLabel="Close party"
          onClose={close}
          escapeFrom="anywhere"
          dock={{attribute: "data-party-panel", value: watchId ? "watch" : "people"}}
        >
          {!live && (
            <Notice
              banner
              kind="warning"
              icon={<Spinner />}
              action={<TextButton onClick={party.retry}>Retry</TextButton>}
            >
              We’re reconnecting. Your own project is still open.
            </Notice>
          )}
          {error && (
            <Notice banner kind="error">
              {error}
            </Notice>
          )}
          {success && (
            <Notice banner className="party-success" icon={<Check size={16} />}>
              {success}
            </Notice>
          )}
          <div key={watchId ?? view} ref={shieldOnChange} className="party-body">
            {content()}
          </div>
        </SidePanel>
      )}
    </>
  );
}
