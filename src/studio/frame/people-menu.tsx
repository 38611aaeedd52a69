import {ChevronDown} from "lucide-react";
import {useRef, useState} from "react";
import type {Member} from "#shared/service/records.ts";
import {Button} from "#src/kit/controls.tsx";
import {memberView, type PresencePane} from "#src/lib/people/presence/presence-fields.ts";
import {usePresence} from "#src/lib/studio/room/room-context.ts";
import {Avatar} from "#src/people/avatar.tsx";
import {useMembers, useStudio} from "../studio-context.ts";

const MAX_AVATARS = 4;

const STATUS_BY_PANE: Readonly<Record<PresencePane, string>> = {
  code: "Editing files",
  preview: "Viewing preview",
  chat: "In a session",
};

/** Who is in the project and what they are looking at. */
export function PeopleMenu() {
  const {followMember} = useStudio();
  const members = useMembers();
  const button = useRef<HTMLButtonElement>(null);
  const [open, setOpen] = useState(false);

  const follow = (memberId: string) => {
    followMember(memberId);
    setOpen(false);
    button.current?.focus();
  };

  return (
    <div className="people-menu small-buttons">
      <button
        ref={button}
        type="button"
        className="menu-item"
        aria-label={`${members.length} people in this room`}
        aria-expanded={open}
        onClick={() => setOpen(!open)}
      >
        <span className="avatar-stack">
          {members.slice(0, MAX_AVATARS).map(member => (
            <Avatar key={member.id} member={member} small />
          ))}
        </span>
        <span>{members.length} here</span>
        <ChevronDown size={14} aria-hidden="true" />
      </button>
      {open && (
        <>
          <h3>People in this project</h3>
          <ul>
            {members.map(member => (
              <PersonRow key={member.id} member={member} onFollow={() => follow(member.id)} />
            ))}
          </ul>
        </>
      )}
    </div>
  );
}

function PersonRow({member, onFollow}: {readonly member: Member; readonly onFollow: () => void}) {
  const isSelf = useStudio().memberId === member.id;
  const pane = usePresence(presence => memberView(presence, member.id)?.pane ?? "chat");
  return (
    <li>
      <Avatar member={member} small />
      <div>
        <strong>{isSelf ? `${member.name} (you)` : member.name}</strong>
        <small>{STATUS_BY_PANE[pane]}</small>
      </div>
      {!isSelf && <Button onClick={onFollow}>Follow</Button>}
    </li>
  );
}
